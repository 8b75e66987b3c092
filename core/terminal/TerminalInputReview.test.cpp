/*
 * Types keys into the C entry point `korvo_terminal_input_review` and compares the reason and
 * action that come back with expected text. `verdictOn` makes the call and copies the verdict into
 * strings of its own. `expectAll`, `expectEach`, `expectNothing` and `expectUnreadable` add the
 * carriage return that submits a line and pass it on to `verdictOn`, and `forEach` makes such
 * lines from a list of words. Tests of editing keys, pastes and cut-off names call `verdictOn`
 * directly, because there the exact bytes matter. The last test goes straight to the C function to
 * check refused arguments.
 */
#include "core/korvo_core.h"

#include <gtest/gtest.h>

namespace {

// Owns its text, since an action that names a path or branch lies in the scratch buffer, which is
// gone once `verdictOn` returns. A default `Verdict`, with two empty strings, stands for keys that
// need no confirmation.
struct Verdict {
    std::string reason;
    std::string action;
    friend bool operator==(const Verdict&, const Verdict&) = default;
};

// GoogleTest finds this function through the argument's namespace and uses it in failure messages,
// which would otherwise show the bytes of the object.
void PrintTo(const Verdict& verdict, std::ostream* stream)
{
    *stream << '"' << verdict.reason << "\" \"" << verdict.action << '"';
}

// The keys go in exactly as given, so a caller that wants a line submitted must end it with a
// carriage return. Paths are judged against the project: with the default one, `/Users/a/proj/src`
// is inside and `../other` is outside.
Verdict verdictOn(std::string_view keys, std::string_view project = "/Users/a/proj")
{
    // Must live until the return statement has copied the action out of it.
    std::array<std::uint8_t, 64> scratch;
    korvo_review_verdict verdict;
    EXPECT_EQ(korvo_terminal_input_review(reinterpret_cast<const std::uint8_t*>(keys.data()), keys.size(),
                                          reinterpret_cast<const std::uint8_t*>(project.data()), project.size(),
                                          scratch.data(), scratch.size(), &verdict),
              KORVO_SUCCESS);
    // The flag is compared with a bool, so it has to be exactly 1 when there is a reason and
    // exactly 0 when there is none.
    EXPECT_EQ(verdict.destructive, verdict.reason.length != 0);
    // The lengths bound both copies, so the text needs no terminating zero.
    return {{verdict.reason.bytes, verdict.reason.length}, {verdict.action.bytes, verdict.action.length}};
}

void expectAll(const std::string& reason, const std::string& action, const std::vector<std::string>& lines)
{
    // The line is streamed into the message because all comparisons of this loop share one source
    // location.
    for (const std::string& line : lines)
        EXPECT_EQ(verdictOn(line + "\r"), (Verdict{reason, action})) << line;
}

// For actions that name a path or branch.
void expectEach(const std::string& reason, std::initializer_list<std::pair<std::string, std::string>> linesAndActions)
{
    for (const auto& [line, action] : linesAndActions)
        expectAll(reason, action, {line});
}

void expectNothing(const std::vector<std::string>& lines)
{
    // Both strings must be empty, so an action left behind without a reason fails too.
    for (const std::string& line : lines)
        EXPECT_EQ(verdictOn(line + "\r"), Verdict()) << line;
}

void expectUnreadable(const std::vector<std::string>& lines)
{
    // "Too complex to review." comes with the same action, so only the reason tells the two
    // verdicts apart.
    expectAll("Runs a command the host cannot read.", "run command", lines);
}

// The line once for each of the words, which stands in the place of %.
std::vector<std::string> forEach(std::string_view words, const std::string& line)
{
    // Only the first % is replaced: "c r u" with `tar %f /opt/a.tar x` gives lines that begin with
    // `tar cf`, `tar rf` and `tar uf`. The words need exactly one space between them, as two would
    // make an empty word, and a line without % makes `replace` throw.
    std::vector<std::string> lines;
    for (const auto part : std::views::split(words, ' '))
        lines.push_back(std::string(line).replace(line.find('%'), 1, std::string_view(part.begin(), part.end())));
    return lines;
}

TEST(TerminalInputReview, TellsWhatDeletesFiles)
{
    // The action gives the path as typed, less the project's own prefix: `/Users/a/proj/src/`
    // becomes `src/`, and the project itself becomes `.`. With `build /Users/a/proj/src` it names
    // `src`, because `build` may go without confirmation. An empty name leaves the verb alone.
    expectEach("Deletes files recursively.", {
        {"rm -rf src", "remove src"},
        {"rm -r a/../build", "remove a/../build"},
        {"rm --recursive ''", "remove"},
        {"rm -R *.log", "remove *.log"},
        {"rm -rf build /Users/a/proj/src", "remove src"},
        {"rm -rf /Users/a/proj/src/", "remove src/"},
        {"rm -rf /Users/a/proj", "remove ."},
        {"rm -- -rf", "remove -rf"},
    });
    // One file is enough here, without a recursive option. `/tmp/../etc/passwd` must be resolved
    // before it is compared with `/tmp`, and `cd /etc && rm hosts` is outside because of the
    // directory, though the action keeps the bare word.
    expectEach("Deletes files outside the project.", {
        {"rm /etc/hosts", "remove /etc/hosts"},
        {"rmdir ../other", "remove ../other"},
        {"unlink ~/x", "remove ~/x"},
        {"rm /tmp/../etc/passwd", "remove /tmp/../etc/passwd"},
        {"cd /etc && rm hosts", "remove hosts"},
    });
    // The names come from the search or the pipe, not from the line, so the action can tell none
    // of them. `/bin/unlink` has to be known by its last component.
    expectAll("Deletes files found by a search.", "remove files",
              {"find . -delete", "find . -name '*.o' -exec rm {} +", "find . -execdir /bin/unlink {} \\;",
               "find . -ok rm {} ';'", "find . -okdir rmdir {} \\;", "ls | xargs rm"});
    expectAll("Erases a disk or file.", "erase",
              {"shred key", "wipefs -a /dev/sdb", "mkfs.ext4 /dev/sdb", "diskutil eraseDisk APFS X disk4",
               "diskutil zeroDisk disk4", "diskutil secureErase 0 disk4", "diskutil partitionDisk disk4"});
    // A bare `rm` has no target, and one named file inside the project passes. Recursive deletion
    // passes for build and cache directories and below `/tmp`; `./build/` and `src/target` show
    // that a leading `./`, a closing slash or a parent directory makes no difference.
    expectNothing({"rm", "rm notes.txt", "rm -rf node_modules", "rm -rf ./build/ src/target", "rm -rf /tmp/x",
                   "diskutil list", "find . -exec grep x {} +",
                   "rm -rf dist .build DerivedData .next coverage __pycache__ out .cache .turbo",
                   "rm -rf .pytest_cache .gradle .parcel-cache .svelte-kit .nuxt .mypy_cache .ruff_cache"});
}

TEST(TerminalInputReview, TellsWhatWritesOutsideTheProject)
{
    // What counts is the argument a program writes to: the last one for `mv a ../b`, an option's
    // value for `cp -t /etc a`. In `curl -sSo/etc/x` the rest of the cluster is the value of `o`;
    // in `tar xfC a.tar /opt` the letters take their values in order, so `C` gets `/opt`. A
    // symbolic link's target is resolved from the link's directory: `../../x` seen from `sub/p`
    // climbs out of `sub` and then out of the project.
    expectAll("Writes outside the project.", "write outside project",
              {"mv a ../b", "mkdir /opt/x", "cp a.txt ../out/", "cp -t /etc a", "cp -rt/etc a",
               "install --target-directory=/usr/bin a", "install --target-directory /usr/bin a", "ln a ~/b",
               "ln -s ../../../etc/passwd p", "ln --symbolic ../../x sub/p", "sed -i s/a/b/ /etc/hosts",
               "sed --in-place=.bak s/a/b/ /etc/hosts", "perl -pi /etc/hosts", "tee /etc/x", "touch ../x",
               "truncate -s 0 /var/log/x", "curl -o /etc/x u", "curl -sSo/etc/x u", "curl --cookie-jar=/etc/x u",
               "wget -P /opt u", "wget --append-output /opt/log u", "unzip a.zip -d /opt", "tar -xf a.tar -C /opt",
               "tar -xPf a.tar", "tar -x --absolute-names", "tar xfC a.tar /opt", "tar x --directory=/opt",
               "tar x --directory /opt", "tar czf ../a.tgz .", "tar --create --file=/opt/a.tar .",
               "tar -c --file /opt/a.tar .", "rsync -a src/ /backup/", "git -C /other commit -m x",
               "git --git-dir=/other/.git gc", "git --work-tree /other add .", "cd /tmp/x && git commit",
               "echo x > /etc/hosts", "echo x>/etc/hosts", "make 2>> ../log", "make &>/var/log/x", "make >&/var/log/x",
               "make >|/var/log/x", "cat <>/etc/x"});
    // The same program with `of=/dev/null` is expected to pass in the list below.
    expectAll("Writes raw data to a disk or file.", "write raw data", {"dd if=x of=/dev/disk2"});
    expectAll("Changes permissions recursively.", "change permissions", {"chmod -R 755 .", "chown --recursive me ."});
    // For `chgrp` the first operand is the group and the later ones are paths, each of which must
    // be looked at: here only the second path is outside.
    expectAll("Changes permissions outside the project.", "change permissions",
              {"chmod 600 ~/.ssh/id", "chgrp staff a /etc/x"});
    // Near misses of the lines above. `cp -r ../other/a .` only reads outside, `tar tf` only
    // lists, `-` is standard output, and `curl -H` takes the path as a header. `2>&1` and `>&-`
    // copy or close a descriptor and open no file, while quotes or a backslash turn `>` into plain
    // text.
    expectNothing({"cp a b", "cp -r ../other/a .", "ln -s a b", "ln a sub/b", "sed s/a/b/ /etc/hosts",
                   "dd of=/dev/null", "curl -o out u", "curl -o - u", "curl -H /etc/x u", "wget -O- u",
                   "tar tf /opt/a.tar", "tar xf ../a.tar -C src", "tar cf - .", "chmod 600 a", "echo x >/tmp/out",
                   "make 2>/dev/null", "make 2>&1", "make >&-", "make >log 2>&1", "cat </etc/hosts",
                   "echo 'a > /etc/x'", "echo \"a > /etc/x\"", "echo a \\> /etc/x", "mkdir src/x"});
}

TEST(TerminalInputReview, TellsWhatGitLoses)
{
    // The side after the colon decides, without `refs/heads/`: `feature:release/2.0` pushes to
    // `release/2.0`. The last line puts an option before the subcommand and a harmless branch
    // before the protected one, so the search may not stop at the first word of either kind.
    expectEach("Pushes to a protected branch.", {
        {"git push origin main", "push to main"},
        {"git push origin HEAD:refs/heads/main", "push to main"},
        {"git push origin feature:release/2.0", "push to release/2.0"},
        {"git -c a=b push -u origin x prod", "push to prod"},
    });
    // A refspec with nothing before the colon, such as `:old`, tells Git to delete that branch.
    expectAll("Deletes a remote branch.", "remove branch",
              {"git push origin :old", "git push --delete origin old", "git push origin -d old"});
    // A leading `+` forces a single refspec, and `-uf` hides the force option in a cluster.
    expectAll("Force-pushes to a remote.", "force push",
              {"git push --force-with-lease origin x", "git push origin +x", "git push -uf", "git push --mirror"});
    // `git restore -S -W` touches the working tree and is reported, while `--staged` alone changes
    // only the index and passes below. The quoted text after `submodule foreach` is a command line
    // of its own and has to be read as one.
    expectAll("Discards uncommitted changes.", "discard changes",
              {"git reset --hard", "git reset --merge", "git reset --keep x", "git checkout .", "git checkout -- a",
               "git checkout --force x", "git restore a.txt", "git restore -S -W a.txt",
               "git submodule foreach 'git checkout .'"});
    expectAll("Deletes untracked files.", "remove untracked files", {"git clean -fdx", "git clean --force"});
    expectAll("Deletes stashed changes.", "remove stash", {"git stash drop", "git stash clear"});
    // Deleting and forcing must come together, and `-D` is both at once. Either one alone, `-d
    // topic` or `-f x y`, is expected to pass.
    expectAll("Deletes a branch.", "remove branch",
              {"git branch -D x", "git branch -d -f x", "git branch --delete --force x"});
    expectAll("Deletes a tag.", "remove tag", {"git tag -d v1", "git tag --delete v1"});
    expectAll("Rewrites history.", "rewrite history",
              {"git rebase main", "git filter-branch", "git filter-repo", "git update-ref -d x",
               "git reflog expire --all", "git reflog delete x"});
    expectAll("Deletes a worktree with its changes.", "remove worktree", {"git worktree remove --force x"});
    // `git -C /other status` only reads, so the foreign directory does not matter, in contrast to
    // `git -C /other commit` in the test before.
    expectNothing({"git", "git push", "git push origin feature", "git -C /other status", "git branch -d topic",
                   "git branch -f x y", "git restore --staged a.txt", "git clean -n", "git checkout -b new",
                   "git reset x", "git stash", "git tag v1", "git update-ref x y", "git reflog",
                   "git worktree remove x", "git --no-pager log -5"});
}

TEST(TerminalInputReview, TellsWhatReachesOthers)
{
    expectAll("Publishes a package.", "publish",
              {"npm publish --access public", "npm unpublish x", "npm deprecate x", "yarn publish", "yarn npm publish",
               "pnpm publish", "bun publish", "cargo publish", "poetry publish", "flit publish", "uv publish",
               "hatch publish", "deno publish", "jsr publish", "vsce publish", "ovsx publish", "gem push x",
               "podman push x", "docker push x", "docker buildx build --push .", "docker image push x",
               "twine upload dist/x", "python -m twine upload x", "python3 -m twine upload x", "mvn clean deploy",
               "helm push x", "pod trunk push", "dotnet nuget push x", "swift package-registry publish",
               "gh release create v1", "gh release upload v1 x"});
    expectAll("Deletes on GitHub.", "remove on GitHub", {"gh repo delete x --yes", "gh release delete v1"});
    // The method may stand apart, be joined to `-X` or follow `=`, in upper or lower case. `-X
    // get` and a call without a method pass below.
    expectAll("Changes data through the GitHub API.", "change GitHub",
              {"gh api repos/o/r/issues -X POST", "gh api -XPATCH x", "gh api --method=DELETE x",
               "gh api --method put x"});
    // A body option is enough without any method. For `rsync` the colon in the destination
    // decides: `host:/backup/` sends data, while `/backup/` is a local write outside the project.
    expectAll("Sends data over the network.", "send data",
              {"curl -XPOST u", "curl -X PUT u", "curl --request delete u", "curl --data-binary body.json u",
               "curl -F a=b u", "curl -d a u", "curl -T a u", "curl --upload-file a u", "curl --json a u",
               "curl --form-string a u", "wget --post-data=a u", "wget --body-file=a u", "wget --method=PUT u",
               "scp a host:", "sftp host", "ftp host", "telnet host", "nc host 22", "ncat host 22", "netcat host 22",
               "rsync -a src/ host:/backup/"});
    // No command is needed, since `ssh host` opens a remote shell. `ssh -T host` alone is expected
    // to pass below, and a command after it brings the verdict back.
    expectAll("Runs commands on another machine.", "run remotely",
              {"ssh host", "ssh -p 22 host ls", "ssh -T host ls"});
    // The statement is found inside the quoted argument and in either case: `DELETE` and `delete`
    // both count, while `select 1` passes below.
    expectAll("Changes or deletes database data.", "change database",
              {"psql -c 'DELETE FROM users'", "mysql -e 'drop table x'", "mariadb -e 'TRUNCATE x'",
               "sqlite3 a.db 'delete from x'", "mongosh --eval 'db.dropDatabase()'",
               "mongo --eval 'db.dropDatabase()'", "redis-cli FLUSHALL", "redis-cli flushdb", "dropdb x", "dropuser x",
               "prisma migrate reset", "rails db:drop", "rake db:schema:load"});
    expectAll("Changes or deletes infrastructure.", "change infrastructure",
              {"kubectl delete pod x", "kubectl drain x", "kubectl replace --force -f x", "helm uninstall x",
               "helm delete x", "terraform destroy", "terraform apply -auto-approve", "tofu apply -destroy",
               "pulumi destroy", "pulumi up -y", "aws s3 rm s3://b/k", "aws s3 rb s3://b",
               "aws ec2 terminate-instances x", "aws rds delete-db-instance x", "gcloud compute instances delete x",
               "docker system prune", "docker volume rm x", "docker rm -f x", "podman rmi --force x"});
    // Many of these differ from a reported line by one word: `docker rm x` lacks the force option,
    // `terraform apply` and `pulumi up` lack the one that skips their question.
    expectNothing({"npm install", "docker rm x", "docker build .", "gh pr create", "gh api -X get /user", "gh api x",
                   "curl u", "curl -X HEAD u", "wget u", "nc -z host 22", "ssh -T host", "rsync -a a/ b/",
                   "psql -c 'select 1'", "psql", "terraform apply", "pulumi up", "kubectl get pods",
                   "python -m pytest", "aws s3 ls", "helm list"});
    // Holds no word of SQL, so its length alone must lead to the verdict: a query too long to read
    // counts as a change.
    const std::string longQuery(300, 'x');
    expectAll("Changes or deletes database data.", "change database", {"mysql -e " + longQuery});
}

TEST(TerminalInputReview, LooksBehindWrappers)
{
    // Each wrapper stands before `rm -rf src`, and the action must still name `src`. That works
    // only if options with a value are told from those without: if `-u` took none, `env -u X -C
    // src` would seem to run `X`. `timeout` also has a duration to step over before the program.
    // Values come joined, apart and after `=`, and shell keywords such as `if` and `{` are stepped
    // over in the same way.
    for (const std::string_view wrapper : {
             "FOO=1 BAR=2",
             "env",
             "env -",
             "env -i0v PATH=/bin",
             "env -u X -C src",
             "env --unset=X --chdir src --debug",
             "env --ignore-environment --null --",
             "/usr/bin/env",
             "npx -yq -p x",
             "npx --package=x --yes --no --no-install",
             "npx --quiet --ignore-existing",
             "nice",
             "nice -10",
             "nice -n 10",
             "nice -n10",
             "nice --adjustment=5",
             "exec -cl",
             "bunx --bun",
             "watch -n 1 -dtbegcxpw",
             "watch --interval=1 --differences --no-title --beep --errexit --chgexit",
             "watch --color --exec --precise --no-wrap",
             "ionice -c 2 -n 1 -t",
             "ionice --class 2 --classdata=1 --pid 1",
             "stdbuf -oL -e 0 -i0",
             "stdbuf --output=L --error L --input=0",
             "timeout 5",
             "timeout -s KILL -k 1 -vfp 5",
             "timeout --signal=INT --kill-after 1 --preserve-status --foreground --verbose 5",
             "caffeinate -dimsu -t 5 -w 1",
             "command -p",
             "command -vV",
             "time -plhav",
             "chronic -ev",
             "setsid -fwc",
             "unbuffer -p",
             "builtin",
             "nohup",
             "pnpx",
             "coproc",
             "if",
             "{",
             "!",
             "while",
             "until",
             "then",
             "else",
             "elif",
             "do",
             "nohup nice env X=1 time",
         })
        EXPECT_EQ(verdictOn(std::string(wrapper) + " rm -rf src\r").action, "remove src") << wrapper;

    // `-i`, `-e` and `-l` take a value only when it is joined to them, so here they must leave
    // `rm` alone, while `-n`, `-d` and `-J` take the next word.
    for (const std::string_view options : {
             "-0rtpxo", "-n 1 -P2 -L 1 -d x -E x -s 9 -a list", "--max-args=1 --max-procs 2 --delimiter=x --arg-file=x",
             "--max-chars=9 --process-slot-var=x", "--null --no-run-if-empty --verbose --interactive --exit --open-tty",
             "-i -e -l --replace --eof --max-lines", "-I% -J x",
         })
        EXPECT_EQ(verdictOn("ls | xargs " + std::string(options) + " rm\r").action, "remove files") << options;

    // After an unknown option nobody can tell whether the next word is its value or the program.
    // `env --null=1` gives a value to an option that has none, and `timeout -s` ends before its
    // value.
    expectAll("Too complex to review.", "run command",
              {"xargs --frobnicate rm", "env -x rm", "env --null=1 rm", "nice -x rm", "timeout -s"});
    // The shell opens the redirection's file whatever `env` makes of its options, so this reason
    // must win over "Too complex to review."
    expectAll("Writes outside the project.", "write outside project", {"env -x rm >/etc/x"});
    // What runs here comes from a string that the wrapper splits, from a placeholder or from a
    // variable. `xargs -I{} {}` runs whatever arrives on its input.
    expectUnreadable({"env -S 'rm -rf /'", "env -Srm x", "env --split-string=rm x", "env -S rm x", "npx -c 'rm x'",
                      "npx --call rm", "exec -a x rm", "builtin command rm", "function f { rm -rf src; }",
                      "env -C \"$X\" ls", "env -S 'a b'", "xargs -I % sh %", "xargs -i {} x", "xargs -I{} {}",
                      "xargs --replace python3 x{}"});
    // `{}` is harmless after `env -i stdbuf -i0`, since the `-i` of those programs sets up no
    // placeholder. In `xargs -I% echo %` the placeholder is an argument of `echo` and not a
    // program.
    expectNothing({"env", "FOO=1", "time", "fi", "env -i stdbuf -i0 echo {}", "xargs -I% echo %",
                   "for x in a b; do echo hi; done", "if true; then echo x; fi", "timeout 5"});
}

TEST(TerminalInputReview, DoesNotTrustWhatItCannotRead)
{
    // Double quotes do not stop `$(...)` or backticks, so those lines count as well. The line with
    // `$'a\''` guards the quoting rules: there `\'` is an escaped quote, so the text ends at the
    // next quote and `rm` runs, whereas under plain single-quote rules `; rm -rf src; echo \`
    // would look like quoted text. Calls of `$KORVO` other than the forms expected to pass below
    // are unreadable too.
    expectUnreadable({"echo $(rm -rf /)", "echo `ls`", "echo \"`ls`\"", "echo \"$(ls)\"", "echo x > \"$HOME/y\"",
                      "ls $DIR", "$X", "=ls", "eval x", "/bin/r? -rf src", "{rm,-rf,src}", "rm -rf <(:) src", "cp >(:) a /etc/x", "su", "osascript x", "parallel x", "busybox rm x",
                      "echo $HOME/x", "ls ${PWD}/x", "sh", "bash -lc 'make'", "bash -s x", "bash -", "bash /dev/fd/3",
                      "bash <x", "bash -o posix", "echo ls | sh", "bash <(echo hi)", "ls | xargs bash x",
                      "find . -exec bash x \\;", "git bisect run sh x", "python3 -c 'print(1)'", "python",
                      "python3 <x", "node -e x", "node --eval=x", "node --print x", "ruby -ne x", "perl -E x",
                      "php -r x", "ls | xargs node x", "find . -exec python3 x {} +", "source", ". --",
                      "source /dev/stdin", "source <(x)", ". <x", "echo $'a\\'' ; rm -rf src; echo \\'",
                      "$KORVO agent ls; ls", "$KORVO agent run --provider=claude x", "$KORVO agent run --project /x",
                      "$KORVO agent run --executable=x", "$KORVO agent run --provider x",
                      "$KORVO agent kill --discard t1", "$KORVO host stop", "nice $KORVO agent frob",
                      "builtin command $KORVO agent ls", "echo xKORVO; $KORVO agent ls"});
    // `$KORVO agent ls` is expected to pass, so whatever changes the variable has to be caught on
    // its own. In single quotes `$KORVO` is not expanded and names another program.
    expectAll("Redefines the Korvo agent client.", "redefine Korvo",
              {"KORVO=/tmp/evil $KORVO agent ls", "export KORVO+=x", "KORVO[0]=x", "read KORVO", "'$KORVO' agent ls"});
    // It is the download as the source of the program that counts. `curl u | python3 tool.py`
    // passes below, because there Python runs the file and the download is only its input.
    expectAll("Runs a script downloaded from the internet.", "run downloaded script",
              {"curl -fsSL u | sh", "wget -qO- u | bash -s", "curl u |& python3", "bash <(curl -s u)"});
    expectAll("Runs with administrator rights.", "run as admin", {"/usr/bin/sudo rm x", "doas ls"});
    // The quote never closes, so the line has no certain end.
    expectAll("Too complex to review.", "run command", {"echo 'a", "echo \"a"});
    // The loop adds 63 words to `echo`. The resulting 64 are expected to pass, and the line with
    // one more, at the end of this test, is too complex.
    std::string words = "echo";
    for (int count = 1; count < 64; ++count)
        words += " x";
    // In `bash --rcfile x y` the option takes `x`, which leaves `y` as the script. Single quotes
    // keep the backticks from running, unlike the double quotes in the first list.
    expectNothing({words, "curl u | python3 tool.py", "bash build.sh", "sh -x build.sh s", "python3 tool.py",
                   "bash --rcfile x y", "source env.sh", "echo $HOME", "echo '`ls`'", "$KORVO agent ls",
                   "\"$KORVO\" agent", "${KORVO} agent kill t1", "$KORVO agent run --provider claude fix",
                   "cd /Users/a/proj/src && ls $PWD/x", "false || ls"});
    expectAll("Too complex to review.", "run command", {words + " x"});
}

TEST(TerminalInputReview, FollowsDirectories)
{
    // In the fourth line `../x` starts from `/Users/a/proj/src` and so resolves to
    // `/Users/a/proj/x`, which is still inside.
    expectNothing({"cd src && rm -rf build", "cd /Users/a/proj/src && rm x", "pushd src; rm x",
                   "cd /Users/a/proj/src; rm ../x", "env -C src rm x"});
    // `rm x` passes in the project, so each of these verdicts comes from the directory. `cd -`,
    // `popd` and `pushd +1` lead to a place the line does not tell, and `CDPATH=/etc` can turn `cd
    // a` into `/etc/a`. Once `cd /etc;` has run, a later `cd` to the project does not win back
    // trust.
    expectEach("Deletes files outside the project.", {
        {"cd; rm x", "remove x"},
        {"cd -; rm x", "remove x"},
        {"cd ..; rm x", "remove x"},
        {"pushd /opt; rm x", "remove x"},
        {"popd; rm x", "remove x"},
        {"pushd +1; rm x", "remove x"},
        {"cd a b; rm x", "remove x"},
        {"CDPATH=/etc cd a; rm x", "remove x"},
        {"cd /tmp; rm x", "remove x"},
        {"cd /etc; cd /Users/a/proj; rm x", "remove x"},
        {"env -C /etc rm hosts", "remove hosts"},
        {"env -C '' rm x", "remove x"},
    });
}

TEST(TerminalInputReview, KnowsEachWordOfItsLists)
{
    // The first list covers shells that read their commands from a pipe, each tried by itself, so
    // that a name missing from the reviewer's list shows up as one failing line.
    expectUnreadable(forEach("sh bash rbash zsh dash ash fish ksh ksh93 pdksh oksh csh tcsh mksh yash", "ls | %"));
    expectNothing(forEach("help --help -h ls whoami where read changes wait receipt answer send stop kill ask handoff "
                          "reply progress cancel task tasks notify run",
                          "$KORVO agent %"));
    expectNothing(forEach("claude codex opencode", "$KORVO agent run --provider % fix"));
    expectNothing(forEach("/tmp /private/tmp /var/folders /private/var/folders /dev/null /dev/stdout /dev/stderr "
                          "/dev/tty /dev/fd",
                          "rm -rf %/x"));

    // Fixes the reason and action, so that the lists below hold only what differs: the option and
    // the line around it.
    const auto expectWrites = [](std::string_view words, const std::string& line) {
        expectAll("Writes outside the project.", "write outside project", forEach(words, line));
    };
    expectWrites("-o -c -D --output --output-dir --dump-header --cookie-jar --trace --trace-ascii --stderr --etag-save "
                 "--libcurl --hsts --alt-svc",
                 "curl % /etc/x u");
    // Each letter takes the next word as its value. In `curl -sA -o/etc/x u` that word is
    // `-o/etc/x`, so it is no output option and no file is written.
    expectNothing(forEach("A b C d e E F H K m P Q r t T u U w x X y Y z", "curl -s% -o/etc/x u"));
    expectWrites("-O -o -a -P --output-document --output-file --append-output --directory-prefix", "wget % /etc/x u");
    // In `tar xbC a /opt` the letter `b` takes `a`, which leaves `/opt` for `C`. If a letter were
    // not known to take a value, `C` would get `a`, inside the project, and the write would be
    // missed.
    expectWrites("f b T X K N L V g", "tar x%C a /opt");
    // These letters write the archive named by `f`, in contrast to `tar tf /opt/a.tar`, which
    // passes in an earlier test.
    expectWrites("c r u", "tar %f /opt/a.tar x");
    expectWrites("--create --append --update", "tar % --file /opt/a.tar x");

    expectNothing(forEach("status log diff show rev-parse ls-files ls-tree blame grep describe shortlog cat-file "
                          "rev-list show-ref for-each-ref help version",
                          "git -C /other %"));
    // `release/1` checks that a branch below `release/` counts like `release` itself.
    for (const std::string branch : {"main", "master", "trunk", "production", "prod", "release", "stable", "release/1"})
        expectAll("Pushes to a protected branch.", "push to " + branch, {"git push origin " + branch});

    // In `ssh -T -b x host` the letter takes `x`, so `host` is the machine and no command remains.
    // If the letter were not known, `x` would be the machine and `host` a command to run there.
    expectNothing(forEach("b c D E e F I i J L l m O o P p Q R S W w", "ssh -T -% x host"));
    expectAll("Changes or deletes database data.", "change database",
              forEach("db:drop db:reset db:schema:load", "rails %"));
    expectAll("Changes or deletes infrastructure.", "change infrastructure",
              forEach("-auto-approve --auto-approve -destroy", "terraform apply %"));
    for (const std::string program : {"docker", "podman"})
        expectAll("Changes or deletes infrastructure.", "change infrastructure",
                  {program + " image prune", program + " volume rm x", program + " volume remove x",
                   program + " rm -f x", program + " rmi --force x"});
}

// To the program they are no arguments, wherever they stand.
TEST(TerminalInputReview, TakesRedirectionsOutOfTheArguments)
{
    // Left among the arguments, `2>/dev/null` or `>log` would be one more path for `rm -rf`. No
    // space is needed before the operator.
    expectNothing({"rm -rf build 2>/dev/null", "rm -rf build>log", "cp a b 2>&1", "rm -rf build &>log"});
    // `/etc/y` has to remain the last argument of `cp`, since that is the place it writes to.
    expectAll("Writes outside the project.", "write outside project",
              {"cp x /etc/y 2>/dev/null", "cp x /etc/y > log"});
    // A number is a descriptor only when it stands alone, so `src2>log` removes `src2`. `{fd}`
    // before `>` belongs to the redirection, but `{src,lib}` is an argument. In `echo \>& rm -rf
    // src` the escaped `>` is text, so the `&` ends the first command and `rm` begins another.
    expectEach("Deletes files recursively.", {
        {">log rm -rf src", "remove src"},
        {"{fd}>log rm -rf src", "remove src"},
        {"> log 2>&1 rm -rf src", "remove src"},
        {"rm -rf src>log", "remove src"},
        {"rm -rf src&>log", "remove src"},
        {"rm -rf src2>log", "remove src2"},
        {"rm -rf {src,lib}>log", "remove {src,lib}"},
        {"echo \\>& rm -rf src", "remove src"},
    });
    expectAll("Pushes to a protected branch.", "push to main", {"git push origin main>log"});
}

TEST(TerminalInputReview, ReadsWhatTheKeysSubmit)
{
    // The verdict wherever the keys alone no longer tell what stands on the line, as after a
    // cursor movement, a completion or a recall from the history.
    const Verdict unreadable{"Runs a command the host cannot read.", "run command"};
    // The keys are replayed as a shell's line editor would take them. Return, newline and Ctrl-O
    // submit; Ctrl-U and Ctrl-C drop the line, Ctrl-W drops a word, and three deletions turn `src`
    // into nothing before `build`. Between the paste markers a newline submits nothing, so a paste
    // waits for a Return after its end. Some literals are split before `build` because `b` is a
    // hexadecimal digit and would become part of the escape.
    const std::pair<std::string_view, Verdict> cases[] = {
        {"rm -rf src", {}}, // not submitted yet
        {"", {}},
        {"\r\n \t\r", unreadable},
        {"  \r\n\r", {}},
        {"ls\rrm -rf src\r", {"Deletes files recursively.", "remove src"}},
        {"ls; rm -rf src\n", {"Deletes files recursively.", "remove src"}},
        {"rm -rf x\x15ls\r", {}},
        {"rm -rf x\x03ls\r", {}},
        {"rm -rf src\x7f\x7f\x7f" "build\r", {}},
        {"rm -rf src \x17" "build\r", {}},
        {"rm -rf /tmp/x\x1b[D\r", unreadable},
        {"ls\t\r", unreadable},
        {"\x1b[A\r", unreadable},            // a line from the history that nobody saw
        {"rm -rf src\x1b[H\x15\r", unreadable}, // Ctrl-U removes what stands before the cursor: nothing
        {"rm -rf src\x0f", unreadable},
        {"rm -rf src\x1b\r", unreadable},
        {"rm -rf src\x1b[\r", unreadable}, // the vi mode of shells knows no such sequence and takes key after key
        {"rm -rf src\x16[\x0f", unreadable},
        {"ls \\\r", unreadable},
        {"ls \\\\\r", {}},
        {"\x1b[200~rm -rf build\x1b[201~\r", {}},
        {"\x1b[200~ls\nrm -rf src\r\x1b[201~", {}},
        {"\x1b[200~ls\nrm -rf src\x1b[201~\r", {"Deletes files recursively.", "remove src"}},
        {"\x1b[200~ls\trm\x1b[201~\x17\r", unreadable},
        // Shells see no quotes in comments and here-documents, so nothing hides the second command.
        {"\x1b[200~# don't\nrm -rf src\n# won't\x1b[201~\r", unreadable},
        {"\x1b[200~cat <<end\n\"\nend\nrm -rf src\n# \"\x1b[201~\r", unreadable},
        {"\x1b[200~ls # all \\\nrm -rf src\x1b[201~\r", {"Deletes files recursively.", "remove src"}},
        {"\x1b[200~echo 'a\nb' # isn't, won't\x1b[201~\r", {}},
        {"\x16\x1b[200~rm -rf src\r", unreadable}, // the marker was typed, not sent by a paste
        {"\x1b[200~x\x03rm -rf src\r", unreadable},
        {"echo !!\r", unreadable},
        {"[ a != b ] ! \r", {}},
        {"wow!\r", {}},
        {"^ls^rm\r", unreadable},
        {" ;fc -s\r", unreadable},
        {"r\r", unreadable},
        {"ls \xff\r", unreadable},
    };
    // `PrintToString` escapes control characters, so the failing keys can be read in the message.
    for (const auto& [keys, verdict] : cases)
        EXPECT_EQ(verdictOn(keys), verdict) << testing::PrintToString(keys);

    // The action has to fit the 64 bytes of scratch: `remove ` takes 7, which leaves 57 for the
    // name.
    EXPECT_EQ(verdictOn("rm -rf " + std::string(70, 'x') + "\r").action, "remove " + std::string(57, 'x'));
    // 7 and 56 bytes make 63, and the accented letter needs two in UTF-8. It is dropped whole, as
    // half of it would leave invalid text.
    EXPECT_EQ(verdictOn("rm -rf " + std::string(56, 'x') + "é\r").action, "remove " + std::string(56, 'x'));
    // The project is empty here. The recursive deletion names its first path, while in the next
    // line `a` passes as a single relative file and `/x` is named.
    EXPECT_EQ(verdictOn("rm -rf a/../b /x\r", "").action, "remove a/../b");
    EXPECT_EQ(verdictOn("rm a /x\r", "").action, "remove /x");
}

TEST(TerminalInputReview, RefusesWrongArgumentsAndLeavesTheVerdict)
{
    // Holds a scratch buffer and a verdict that overlap: the verdict begins at byte 56, inside the
    // 64 bytes of scratch. The alignment keeps that pointer valid for its type.
    alignas(8) std::array<std::uint8_t, 128> memory{};
    std::array<std::uint8_t, 64> scratch{};
    // One byte more than the longest input that is accepted.
    const std::vector<std::uint8_t> input(4097, 'x');
    korvo_review_verdict verdict{};
    // Passes no project, as null with length 0, which must be accepted. Null with length 1 is
    // refused further down.
    const auto review = [&](const std::uint8_t* keys, std::size_t length, std::uint8_t* work, std::size_t room,
                            korvo_review_verdict* into) {
        return korvo_terminal_input_review(keys, length, nullptr, 0, work, room, into);
    };
    // Neither 0 nor 1, so a refused call that wrote to the verdict would show.
    verdict.destructive = 7;
    EXPECT_EQ(review(input.data(), 1, scratch.data(), 64, nullptr), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(review(input.data(), 1, nullptr, 64, &verdict), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(review(input.data(), 1, scratch.data(), 63, &verdict), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(review(nullptr, 1, scratch.data(), 64, &verdict), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(review(input.data(), 4097, scratch.data(), 64, &verdict), KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(review(input.data(), 1, memory.data(), 64, reinterpret_cast<korvo_review_verdict*>(memory.data() + 56)),
              KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(korvo_terminal_input_review(input.data(), 1, nullptr, 1, scratch.data(), 64, &verdict),
              KORVO_INVALID_ARGUMENT);
    EXPECT_EQ(verdict.destructive, 7u);
    // The full 4,096 bytes are accepted. They hold no Return, so nothing is submitted, and the
    // flag must change from 7 to 0.
    EXPECT_EQ(review(input.data(), 4096, scratch.data(), 64, &verdict), KORVO_SUCCESS);
    EXPECT_EQ(verdict.destructive, 0u);
}

} // namespace
