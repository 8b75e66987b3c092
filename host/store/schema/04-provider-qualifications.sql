-- Which agent programs were checked against the protocol that the host speaks.
CREATE TABLE provider_qualifications(provider TEXT NOT NULL CHECK(provider IN ('claude','codex')),executable TEXT NOT NULL,identity TEXT NOT NULL,contract TEXT NOT NULL,version TEXT NOT NULL,reviewed TEXT NOT NULL,state TEXT NOT NULL CHECK(state IN ('qualified','unqualified','refused')),refusal TEXT NOT NULL DEFAULT '',checked_at INTEGER NOT NULL,PRIMARY KEY(provider,executable));
ALTER TABLE session_runs ADD COLUMN qualification TEXT NOT NULL DEFAULT '' CHECK(qualification IN ('','qualified','unqualified'));
ALTER TABLE session_runs ADD COLUMN provider_version TEXT NOT NULL DEFAULT '';
ALTER TABLE session_runs ADD COLUMN reviewed_version TEXT NOT NULL DEFAULT '';
UPDATE meta SET value='43a8ec43a1a4680e' WHERE key='schema_digest';
PRAGMA user_version=4;
