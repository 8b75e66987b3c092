CREATE INDEX commands_session_state ON commands(session,incarnation,state);
UPDATE meta SET value='db7d9986f712c39b' WHERE key='schema_digest';
PRAGMA user_version=25;
