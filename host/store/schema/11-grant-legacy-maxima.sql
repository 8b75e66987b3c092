-- The highest figures of sessions whose early records are gone.
CREATE TABLE grant_legacy_max(session TEXT NOT NULL,basis TEXT NOT NULL,native_session TEXT NOT NULL,sample TEXT NOT NULL,amount INTEGER NOT NULL,PRIMARY KEY(session,basis,native_session,sample));
INSERT INTO grant_legacy_max SELECT g.session,g.basis,g.native_session,g.sample,COALESCE(g.cost,g.tokens) FROM grant_samples g JOIN grant_usage u USING(session) WHERE g.basis IN ('session_snapshot','cost') AND u.turns>(SELECT COUNT(*) FROM grant_turns t WHERE t.session=u.session AND t.command!='') AND EXISTS(SELECT 1 FROM session_runs r WHERE r.session=u.session AND NOT EXISTS(SELECT 1 FROM provider_records p WHERE p.session=r.session AND p.incarnation=r.incarnation AND p.first_sequence=1));
UPDATE meta SET value='2911367540afa124' WHERE key='schema_digest';
PRAGMA user_version=11;
