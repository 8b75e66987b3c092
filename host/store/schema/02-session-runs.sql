-- Each run of a session, oldest first: those that only events remember, then the latest.
CREATE TABLE session_runs(session TEXT NOT NULL,ordinal INTEGER NOT NULL CHECK(ordinal>0),incarnation TEXT NOT NULL UNIQUE,host TEXT NOT NULL,kind TEXT NOT NULL DEFAULT 'direct' CHECK(kind IN ('direct','vm')),vm TEXT NOT NULL DEFAULT '',PRIMARY KEY(session,ordinal));
INSERT OR IGNORE INTO session_runs(session,ordinal,incarnation,host) SELECT session,ROW_NUMBER() OVER (PARTITION BY session ORDER BY latest,started),incarnation,(SELECT value FROM meta WHERE key='host') FROM (SELECT e.session AS session,e.incarnation AS incarnation,MIN(e.rowid) AS started,0 AS latest FROM events e JOIN sessions s ON s.id=e.session WHERE e.incarnation<>s.incarnation GROUP BY e.session,e.incarnation UNION ALL SELECT id,incarnation,0,1 FROM sessions);
UPDATE meta SET value='381e9194312e01a4' WHERE key='schema_digest';
PRAGMA user_version=2;
