-- Who began a session, a person or an agent, and the session at the top of its family.
CREATE TABLE session_origins(session TEXT PRIMARY KEY,origin TEXT NOT NULL CHECK(origin IN ('human','agent')),root TEXT NOT NULL,notify INTEGER CHECK(notify IN (0,1)));
CREATE TRIGGER session_origin_fixed BEFORE UPDATE OF session,origin,root ON session_origins BEGIN SELECT RAISE(ABORT,'a session origin is fixed'); END;
WITH RECURSIVE up(session,ancestor,n) AS (SELECT id,id,0 FROM sessions UNION ALL SELECT up.session,g.parent,up.n+1 FROM up JOIN session_parents g ON g.child=up.ancestor WHERE up.n<16) INSERT INTO session_origins(session,origin,root) SELECT session,CASE WHEN MAX(n)=0 THEN 'human' ELSE 'agent' END,ancestor FROM up GROUP BY session;
UPDATE meta SET value='973d752202edde29' WHERE key='schema_digest';
PRAGMA user_version=3;
