#include "core/korvo_core.h"

#include <gtest/gtest.h>

namespace {

using Case = std::pair<std::string, std::string>; // what is typed, and the action that its verdict names

struct Verdict {
    std::string reason;
    std::string action;
    friend bool operator==(const Verdict&, const Verdict&) = default;
};

void PrintTo(const Verdict& verdict, std::ostream* stream)
{
    *stream << '"' << verdict.reason << "\" \"" << verdict.action << '"';
}

Verdict verdictOn(std::string_view keys, std::string_view project = "/Users/a/proj")
{
    std::array<std::uint8_t, 64> scratch;
    korvo_review_verdict verdict;
    EXPECT_EQ(korvo_terminal_input_review(reinterpret_cast<const std::uint8_t*>(keys.data()), keys.size(),
                                          reinterpret_cast<const std::uint8_t*>(project.data()), project.size(),
                                          scratch.data(), scratch.size(), &verdict),
              KORVO_SUCCESS);
    EXPECT_EQ(verdict.destructive, verdict.reason.length != 0);
    return {{verdict.reason.bytes, verdict.reason.length}, {verdict.action.bytes, verdict.action.length}};
}

void expectAll(std::string_view reason, std::initializer_list<Case> cases)
{
    for (const auto& [line, action] : cases)
        EXPECT_EQ(verdictOn(line + "\r"), (Verdict{std::string(reason), action})) << line;
}

void expectNothing(std::initializer_list<std::string> lines)
{
    for (const std::string& line : lines)
        EXPECT_EQ(verdictOn(line + "\r"), Verdict()) << line;
}

void expectUnreadable(std::initializer_list<std::string> lines)
{
    for (const std::string& line : lines)
        EXPECT_EQ(verdictOn(line + "\r"),
                  (Verdict{"Runs a command the host cannot read.", "run command"}))
            << line;
}

TEST(TerminalInputReview, TellsWhatDeletesFiles)
{
    expectAll("Deletes files recursively.", {
                                                {"rm -rf src", "remove src"},
                                                {"rm -r a/../build", "remove a/../build"},
                                                {"rm --recursive ''", "remove"},
                                                {"rm -R *.log", "remove *.log"},
                                                {"rm -rf build /Users/a/proj/src", "remove src"},
                                                {"rm -rf /Users/a/proj/src/", "remove src/"},
                                                {"rm -rf /Users/a/proj", "remove ."},
                                                {"rm -- -rf", "remove -rf"},
                                            });
    expectAll("Deletes files outside the project.", {
                                                        {"rm /etc/hosts", "remove /etc/hosts"},
                                                        {"rmdir ../other", "remove ../other"},
                                                        {"unlink ~/x", "remove ~/x"},
                                                        {"rm /tmp/../etc/passwd", "remove /tmp/../etc/passwd"},
                                                        {"cd /etc && rm hosts", "remove hosts"},
                                                    });
    expectAll("Deletes files found by a search.", {
                                                      {"find . -delete", "remove files"},
                                                      {"find . -name '*.o' -exec rm {} +", "remove files"},
                                                      {"find . -execdir /bin/unlink {} \\;", "remove files"},
                                                      {"find . -ok rm {} ';'", "remove files"},
                                                      {"find . -okdir rmdir {} \\;", "remove files"},
                                                      {"ls | xargs rm", "remove files"},
                                                  });
    expectAll("Erases a disk or file.", {
                                            {"shred key", "erase"},
                                            {"wipefs -a /dev/sdb", "erase"},
                                            {"mkfs.ext4 /dev/sdb", "erase"},
                                            {"diskutil eraseDisk APFS X disk4", "erase"},
                                            {"diskutil zeroDisk disk4", "erase"},
                                            {"diskutil secureErase 0 disk4", "erase"},
                                            {"diskutil partitionDisk disk4", "erase"},
                                        });
    expectNothing({"rm", "rm notes.txt", "rm -rf node_modules", "rm -rf ./build/ src/target", "rm -rf /tmp/x", "diskutil list",
                   "find . -exec grep x {} +", "rm -rf dist .build DerivedData .next coverage __pycache__ out .cache .turbo",
                   "rm -rf .pytest_cache .gradle .parcel-cache .svelte-kit .nuxt .mypy_cache .ruff_cache"});
}

TEST(TerminalInputReview, TellsWhatWritesOutsideTheProject)
{
    expectAll("Writes outside the project.",
              {
                  {"mv a ../b", "write outside project"},
                  {"mkdir /opt/x", "write outside project"},
                  {"cp a.txt ../out/", "write outside project"},
                  {"cp -t /etc a", "write outside project"},
                  {"cp -rt/etc a", "write outside project"},
                  {"install --target-directory=/usr/bin a", "write outside project"},
                  {"install --target-directory /usr/bin a", "write outside project"},
                  {"ln a ~/b", "write outside project"},
                  {"ln -s ../../../etc/passwd p", "write outside project"},
                  {"ln --symbolic ../../x sub/p", "write outside project"},
                  {"sed -i s/a/b/ /etc/hosts", "write outside project"},
                  {"sed --in-place=.bak s/a/b/ /etc/hosts", "write outside project"},
                  {"perl -pi /etc/hosts", "write outside project"},
                  {"tee /etc/x", "write outside project"},
                  {"touch ../x", "write outside project"},
                  {"truncate -s 0 /var/log/x", "write outside project"},
                  {"curl -o /etc/x u", "write outside project"},
                  {"curl -sSo/etc/x u", "write outside project"},
                  {"curl --cookie-jar=/etc/x u", "write outside project"},
                  {"wget -P /opt u", "write outside project"},
                  {"wget --append-output /opt/log u", "write outside project"},
                  {"unzip a.zip -d /opt", "write outside project"},
                  {"tar -xf a.tar -C /opt", "write outside project"},
                  {"tar -xPf a.tar", "write outside project"},
                  {"tar -x --absolute-names", "write outside project"},
                  {"tar xfC a.tar /opt", "write outside project"},
                  {"tar x --directory=/opt", "write outside project"},
                  {"tar x --directory /opt", "write outside project"},
                  {"tar czf ../a.tgz .", "write outside project"},
                  {"tar --create --file=/opt/a.tar .", "write outside project"},
                  {"tar -c --file /opt/a.tar .", "write outside project"},
                  {"rsync -a src/ /backup/", "write outside project"},
                  {"git -C /other commit -m x", "write outside project"},
                  {"git --git-dir=/other/.git gc", "write outside project"},
                  {"git --work-tree /other add .", "write outside project"},
                  {"cd /tmp/x && git commit", "write outside project"},
                  {"echo x > /etc/hosts", "write outside project"},
                  {"echo x>/etc/hosts", "write outside project"},
                  {"make 2>> ../log", "write outside project"},
                  {"make &>/var/log/x", "write outside project"},
                  {"make >&/var/log/x", "write outside project"},
                  {"make >|/var/log/x", "write outside project"},
                  {"cat <>/etc/x", "write outside project"},
              });
    expectAll("Writes raw data to a disk or file.", {{"dd if=x of=/dev/disk2", "write raw data"}});
    expectAll("Changes permissions recursively.", {
                                                      {"chmod -R 755 .", "change permissions"},
                                                      {"chown --recursive me .", "change permissions"},
                                                  });
    expectAll("Changes permissions outside the project.", {
                                                              {"chmod 600 ~/.ssh/id", "change permissions"},
                                                              {"chgrp staff a /etc/x", "change permissions"},
                                                          });
    expectNothing({"cp a b", "cp -r ../other/a .", "ln -s a b", "ln a sub/b", "sed s/a/b/ /etc/hosts", "dd of=/dev/null",
                   "curl -o out u", "curl -o - u", "curl -H /etc/x u", "wget -O- u", "tar tf /opt/a.tar", "tar xf ../a.tar -C src",
                   "tar cf - .", "chmod 600 a", "echo x >/tmp/out", "make 2>/dev/null", "make 2>&1", "make >&-", "make >log 2>&1",
                   "cat </etc/hosts", "echo 'a > /etc/x'", "echo \"a > /etc/x\"", "echo a \\> /etc/x", "mkdir src/x"});
}

TEST(TerminalInputReview, TellsWhatGitLoses)
{
    expectAll("Pushes to a protected branch.", {
                                                   {"git push origin main", "push to main"},
                                                   {"git push origin HEAD:refs/heads/main", "push to main"},
                                                   {"git push origin feature:release/2.0", "push to release/2.0"},
                                                   {"git -c a=b push -u origin x prod", "push to prod"},
                                               });
    expectAll("Deletes a remote branch.", {
                                              {"git push origin :old", "remove branch"},
                                              {"git push --delete origin old", "remove branch"},
                                              {"git push origin -d old", "remove branch"},
                                          });
    expectAll("Force-pushes to a remote.", {
                                               {"git push --force-with-lease origin x", "force push"},
                                               {"git push origin +x", "force push"},
                                               {"git push -uf", "force push"},
                                               {"git push --mirror", "force push"},
                                           });
    expectAll("Discards uncommitted changes.", {
                                                   {"git reset --hard", "discard changes"},
                                                   {"git reset --merge", "discard changes"},
                                                   {"git reset --keep x", "discard changes"},
                                                   {"git checkout .", "discard changes"},
                                                   {"git checkout -- a", "discard changes"},
                                                   {"git checkout --force x", "discard changes"},
                                                   {"git restore a.txt", "discard changes"},
                                                   {"git restore -S -W a.txt", "discard changes"},
                                                   {"git submodule foreach 'git checkout .'", "discard changes"},
                                               });
    expectAll("Deletes untracked files.", {{"git clean -fdx", "remove untracked files"}, {"git clean --force", "remove untracked files"}});
    expectAll("Deletes stashed changes.", {{"git stash drop", "remove stash"}, {"git stash clear", "remove stash"}});
    expectAll("Deletes a branch.", {{"git branch -D x", "remove branch"}, {"git branch -d -f x", "remove branch"}, {"git branch --delete --force x", "remove branch"}});
    expectAll("Deletes a tag.", {{"git tag -d v1", "remove tag"}, {"git tag --delete v1", "remove tag"}});
    expectAll("Rewrites history.", {
                                       {"git rebase main", "rewrite history"},
                                       {"git filter-branch", "rewrite history"},
                                       {"git filter-repo", "rewrite history"},
                                       {"git update-ref -d x", "rewrite history"},
                                       {"git reflog expire --all", "rewrite history"},
                                       {"git reflog delete x", "rewrite history"},
                                   });
    expectAll("Deletes a worktree with its changes.", {{"git worktree remove --force x", "remove worktree"}});
    expectNothing({"git", "git push", "git push origin feature", "git -C /other status", "git branch -d topic", "git branch -f x y",
                   "git restore --staged a.txt", "git clean -n", "git checkout -b new", "git reset x", "git stash", "git tag v1",
                   "git update-ref x y", "git reflog", "git worktree remove x", "git --no-pager log -5"});
}

TEST(TerminalInputReview, TellsWhatReachesOthers)
{
    expectAll("Publishes a package.", {
                                          {"npm publish --access public", "publish"},
                                          {"npm unpublish x", "publish"},
                                          {"npm deprecate x", "publish"},
                                          {"yarn publish", "publish"},
                                          {"yarn npm publish", "publish"},
                                          {"pnpm publish", "publish"},
                                          {"bun publish", "publish"},
                                          {"cargo publish", "publish"},
                                          {"poetry publish", "publish"},
                                          {"flit publish", "publish"},
                                          {"uv publish", "publish"},
                                          {"hatch publish", "publish"},
                                          {"deno publish", "publish"},
                                          {"jsr publish", "publish"},
                                          {"vsce publish", "publish"},
                                          {"ovsx publish", "publish"},
                                          {"gem push x", "publish"},
                                          {"podman push x", "publish"},
                                          {"docker push x", "publish"},
                                          {"docker buildx build --push .", "publish"},
                                          {"docker image push x", "publish"},
                                          {"twine upload dist/x", "publish"},
                                          {"python -m twine upload x", "publish"},
                                          {"python3 -m twine upload x", "publish"},
                                          {"mvn clean deploy", "publish"},
                                          {"helm push x", "publish"},
                                          {"pod trunk push", "publish"},
                                          {"dotnet nuget push x", "publish"},
                                          {"swift package-registry publish", "publish"},
                                          {"gh release create v1", "publish"},
                                          {"gh release upload v1 x", "publish"},
                                      });
    expectAll("Deletes on GitHub.", {{"gh repo delete x --yes", "remove on GitHub"}, {"gh release delete v1", "remove on GitHub"}});
    expectAll("Changes data through the GitHub API.", {
                                                          {"gh api repos/o/r/issues -X POST", "change GitHub"},
                                                          {"gh api -XPATCH x", "change GitHub"},
                                                          {"gh api --method=DELETE x", "change GitHub"},
                                                          {"gh api --method put x", "change GitHub"},
                                                      });
    expectAll("Sends data over the network.", {
                                                  {"curl -XPOST u", "send data"},
                                                  {"curl -X PUT u", "send data"},
                                                  {"curl --request delete u", "send data"},
                                                  {"curl --data-binary body.json u", "send data"},
                                                  {"curl -F a=b u", "send data"},
                                                  {"curl -d a u", "send data"},
                                                  {"curl -T a u", "send data"},
                                                  {"curl --upload-file a u", "send data"},
                                                  {"curl --json a u", "send data"},
                                                  {"curl --form-string a u", "send data"},
                                                  {"wget --post-data=a u", "send data"},
                                                  {"wget --body-file=a u", "send data"},
                                                  {"wget --method=PUT u", "send data"},
                                                  {"scp a host:", "send data"},
                                                  {"sftp host", "send data"},
                                                  {"ftp host", "send data"},
                                                  {"telnet host", "send data"},
                                                  {"nc host 22", "send data"},
                                                  {"ncat host 22", "send data"},
                                                  {"netcat host 22", "send data"},
                                                  {"rsync -a src/ host:/backup/", "send data"},
                                              });
    expectAll("Runs commands on another machine.", {
                                                       {"ssh host", "run remotely"},
                                                       {"ssh -p 22 host ls", "run remotely"},
                                                       {"ssh -T host ls", "run remotely"},
                                                   });
    expectAll("Changes or deletes database data.", {
                                                       {"psql -c 'DELETE FROM users'", "change database"},
                                                       {"mysql -e 'drop table x'", "change database"},
                                                       {"mariadb -e 'TRUNCATE x'", "change database"},
                                                       {"sqlite3 a.db 'delete from x'", "change database"},
                                                       {"mongosh --eval 'db.dropDatabase()'", "change database"},
                                                       {"mongo --eval 'db.dropDatabase()'", "change database"},
                                                       {"redis-cli FLUSHALL", "change database"},
                                                       {"redis-cli flushdb", "change database"},
                                                       {"dropdb x", "change database"},
                                                       {"dropuser x", "change database"},
                                                       {"prisma migrate reset", "change database"},
                                                       {"rails db:drop", "change database"},
                                                       {"rake db:schema:load", "change database"},
                                                   });
    expectAll("Changes or deletes infrastructure.", {
                                                        {"kubectl delete pod x", "change infrastructure"},
                                                        {"kubectl drain x", "change infrastructure"},
                                                        {"kubectl replace --force -f x", "change infrastructure"},
                                                        {"helm uninstall x", "change infrastructure"},
                                                        {"helm delete x", "change infrastructure"},
                                                        {"terraform destroy", "change infrastructure"},
                                                        {"terraform apply -auto-approve", "change infrastructure"},
                                                        {"tofu apply -destroy", "change infrastructure"},
                                                        {"pulumi destroy", "change infrastructure"},
                                                        {"pulumi up -y", "change infrastructure"},
                                                        {"aws s3 rm s3://b/k", "change infrastructure"},
                                                        {"aws s3 rb s3://b", "change infrastructure"},
                                                        {"aws ec2 terminate-instances x", "change infrastructure"},
                                                        {"aws rds delete-db-instance x", "change infrastructure"},
                                                        {"gcloud compute instances delete x", "change infrastructure"},
                                                        {"docker system prune", "change infrastructure"},
                                                        {"docker volume rm x", "change infrastructure"},
                                                        {"docker rm -f x", "change infrastructure"},
                                                        {"podman rmi --force x", "change infrastructure"},
                                                    });
    expectNothing({"npm install", "docker rm x", "docker build .", "gh pr create", "gh api -X get /user", "gh api x", "curl u",
                   "curl -X HEAD u", "wget u", "nc -z host 22", "ssh -T host", "rsync -a a/ b/", "psql -c 'select 1'", "psql",
                   "terraform apply", "pulumi up", "kubectl get pods", "python -m pytest", "aws s3 ls", "helm list"});
    const std::string longQuery(300, 'x');
    expectAll("Changes or deletes database data.", {{"mysql -e " + longQuery, "change database"}});
}

TEST(TerminalInputReview, LooksBehindWrappers)
{
    for (const std::string_view wrapper : {
             "FOO=1 BAR=2", "env", "env -", "env -i0v PATH=/bin", "env -u X -C src", "env --unset=X --chdir src --debug",
             "env --ignore-environment --null --", "/usr/bin/env", "npx -yq -p x", "npx --package=x --yes --no --no-install",
             "npx --quiet --ignore-existing", "nice", "nice -10", "nice -n 10", "nice -n10", "nice --adjustment=5", "exec -cl",
             "bunx --bun", "watch -n 1 -dtbegcxpw", "watch --interval=1 --differences --no-title --beep --errexit --chgexit",
             "watch --color --exec --precise --no-wrap", "ionice -c 2 -n 1 -t", "ionice --class 2 --classdata=1 --pid 1",
             "stdbuf -oL -e 0 -i0", "stdbuf --output=L --error L --input=0", "timeout 5", "timeout -s KILL -k 1 -vfp 5",
             "timeout --signal=INT --kill-after 1 --preserve-status --foreground --verbose 5", "caffeinate -dimsu -t 5 -w 1",
             "command -p", "command -vV", "time -plhav", "chronic -ev", "setsid -fwc", "unbuffer -p", "builtin", "nohup", "pnpx",
             "coproc", "if", "{", "!", "while", "until", "then", "else", "elif", "do", "nohup nice env X=1 time",
         })
        EXPECT_EQ(verdictOn(std::string(wrapper) + " rm -rf src\r").action, "remove src") << wrapper;

    for (const std::string_view options : {
             "-0rtpxo", "-n 1 -P2 -L 1 -d x -E x -s 9 -a list", "--max-args=1 --max-procs 2 --delimiter=x --arg-file=x",
             "--max-chars=9 --process-slot-var=x", "--null --no-run-if-empty --verbose --interactive --exit --open-tty",
             "-i -e -l --replace --eof --max-lines", "-I% -J x",
         })
        EXPECT_EQ(verdictOn("ls | xargs " + std::string(options) + " rm\r").action, "remove files") << options;

    expectAll("Too complex to review.", {
                                            {"xargs --frobnicate rm", "run command"},
                                            {"env -x rm", "run command"},
                                            {"env --null=1 rm", "run command"},
                                            {"nice -x rm", "run command"},
                                            {"timeout -s", "run command"},
                                        });
    expectAll("Writes outside the project.", {{"env -x rm >/etc/x", "write outside project"}});
    expectUnreadable({"env -S 'rm -rf /'", "env -Srm x", "env --split-string=rm x", "env -S rm x", "npx -c 'rm x'", "npx --call rm",
                      "exec -a x rm", "builtin command rm", "function f { rm -rf src; }", "env -C \"$X\" ls", "env -S 'a b'",
                      "xargs -I % sh %", "xargs -i {} x", "xargs -I{} {}", "xargs --replace python3 x{}"});
    expectNothing({"env", "FOO=1", "time", "fi", "env -i stdbuf -i0 echo {}", "xargs -I% echo %", "for x in a b; do echo hi; done",
                   "if true; then echo x; fi", "timeout 5"});
}

TEST(TerminalInputReview, DoesNotTrustWhatItCannotRead)
{
    expectUnreadable({
        "echo $(rm -rf /)", "echo `ls`", "echo \"`ls`\"", "echo \"$(ls)\"", "echo x > \"$HOME/y\"", "ls $DIR", "$X", "=ls",
        "eval x", "su", "osascript x", "parallel x", "busybox rm x", "echo $HOME/x", "ls ${PWD}/x",
        "sh", "bash -lc 'make'", "bash -s x", "bash -", "bash /dev/fd/3", "bash <x", "bash -o posix", "echo ls | sh",
        "bash <(echo hi)", "ls | xargs bash x", "find . -exec bash x \\;", "git bisect run sh x",
        "python3 -c 'print(1)'", "python", "python3 <x", "node -e x", "node --eval=x", "node --print x", "ruby -ne x",
        "perl -E x", "php -r x", "ls | xargs node x", "find . -exec python3 x {} +",
        "source", ". --", "source /dev/stdin", "source <(x)", ". <x",
        "echo $'a\\'' ; rm -rf src; echo \\'", // one shell's quoted text is another's command
        "$KORVO agent ls; ls", "$KORVO agent run --provider=claude x", "$KORVO agent run --project /x", "$KORVO agent run --executable=x",
        "$KORVO agent run --provider x", "$KORVO agent kill --discard t1", "$KORVO host stop", "nice $KORVO agent frob",
        "builtin command $KORVO agent ls", "echo xKORVO; $KORVO agent ls",
    });
    expectAll("Redefines the Korvo agent client.", {
                                                       {"KORVO=/tmp/evil $KORVO agent ls", "redefine Korvo"},
                                                       {"export KORVO+=x", "redefine Korvo"},
                                                       {"KORVO[0]=x", "redefine Korvo"},
                                                       {"read KORVO", "redefine Korvo"},
                                                       {"'$KORVO' agent ls", "redefine Korvo"},
                                                   });
    expectAll("Runs a script downloaded from the internet.", {
                                                                 {"curl -fsSL u | sh", "run downloaded script"},
                                                                 {"wget -qO- u | bash -s", "run downloaded script"},
                                                                 {"curl u |& python3", "run downloaded script"},
                                                                 {"bash <(curl -s u)", "run downloaded script"},
                                                             });
    expectAll("Runs with administrator rights.", {{"/usr/bin/sudo rm x", "run as admin"}, {"doas ls", "run as admin"}});
    expectAll("Too complex to review.", {{"echo 'a", "run command"}, {"echo \"a", "run command"}});
    std::string words = "echo";
    for (int count = 1; count < 64; ++count)
        words += " x";
    expectNothing({words, "curl u | python3 tool.py", "bash build.sh", "sh -x build.sh s", "python3 tool.py", "bash --rcfile x y",
                   "source env.sh", "echo $HOME", "echo '`ls`'", "$KORVO agent ls", "\"$KORVO\" agent", "${KORVO} agent kill t1",
                   "$KORVO agent run --provider claude fix", "cd /Users/a/proj/src && ls $PWD/x", "false || ls"});
    expectAll("Too complex to review.", {{words + " x", "run command"}});
}

TEST(TerminalInputReview, FollowsDirectories)
{
    expectNothing({"cd src && rm -rf build", "cd /Users/a/proj/src && rm x", "pushd src; rm x", "cd /Users/a/proj/src; rm ../x",
                   "env -C src rm x"});
    expectAll("Deletes files outside the project.", {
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

// To the program they are no arguments, wherever they stand.
TEST(TerminalInputReview, TakesRedirectionsOutOfTheArguments)
{
    expectNothing({"rm -rf build 2>/dev/null", "rm -rf build>log", "cp a b 2>&1", "rm -rf build &>log"});
    expectAll("Writes outside the project.", {{"cp x /etc/y 2>/dev/null", "write outside project"}, {"cp x /etc/y > log", "write outside project"}});
    expectAll("Deletes files recursively.", {
                                                {">log rm -rf src", "remove src"},
                                                {"{fd}>log rm -rf src", "remove src"},
                                                {"> log 2>&1 rm -rf src", "remove src"},
                                                {"rm -rf src>log", "remove src"},
                                                {"rm -rf src&>log", "remove src"},
                                                {"rm -rf src2>log", "remove src2"},
                                                {"echo \\>& rm -rf src", "remove src"},
                                            });
    expectAll("Pushes to a protected branch.", {{"git push origin main>log", "push to main"}});
}

TEST(TerminalInputReview, ReadsWhatTheKeysSubmit)
{
    const Verdict unreadable{"Runs a command the host cannot read.", "run command"};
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
        {"ls \\\r", unreadable},
        {"ls \\\\\r", {}},
        {"\x1b[200~rm -rf build\x1b[201~\r", {}},
        {"\x1b[200~ls\nrm -rf src\r\x1b[201~", {}},
        {"\x1b[200~ls\nrm -rf src\x1b[201~\r", {"Deletes files recursively.", "remove src"}},
        {"\x1b[200~ls\trm\x1b[201~\x17\r", unreadable},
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
    for (const auto& [keys, verdict] : cases)
        EXPECT_EQ(verdictOn(keys), verdict) << testing::PrintToString(keys);

    EXPECT_EQ(verdictOn("rm -rf " + std::string(70, 'x') + "\r").action, "remove " + std::string(57, 'x'));
    EXPECT_EQ(verdictOn("rm -rf " + std::string(56, 'x') + "é\r").action, "remove " + std::string(56, 'x'));
    EXPECT_EQ(verdictOn("rm -rf a/../b /x\r", "").action, "remove a/../b");
    EXPECT_EQ(verdictOn("rm a /x\r", "").action, "remove /x");
}

TEST(TerminalInputReview, RefusesWrongArgumentsAndLeavesTheVerdict)
{
    alignas(8) std::array<std::uint8_t, 128> memory{};
    std::array<std::uint8_t, 64> scratch{};
    const std::vector<std::uint8_t> input(4097, 'x');
    korvo_review_verdict verdict{};
    const auto review = [&](const std::uint8_t* keys, std::size_t length, std::uint8_t* work, std::size_t room,
                            korvo_review_verdict* into) {
        return korvo_terminal_input_review(keys, length, nullptr, 0, work, room, into);
    };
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
    EXPECT_EQ(review(input.data(), 4096, scratch.data(), 64, &verdict), KORVO_SUCCESS);
    EXPECT_EQ(verdict.destructive, 0u);
}

} // namespace
