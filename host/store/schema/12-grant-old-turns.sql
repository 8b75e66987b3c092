-- Turns of OpenCode and ACP sessions from before turns were recorded. The host rebuilds their costs and drops both
-- tables in the same transaction.
CREATE TEMP TABLE grant_old_turns(session TEXT,command TEXT,incarnation TEXT,position INTEGER,legacy INTEGER,tokens INTEGER DEFAULT 0,cost INTEGER DEFAULT 0,PRIMARY KEY(session,command));
CREATE TEMP TABLE grant_old_acp_cost(session TEXT,native TEXT,cost INTEGER,PRIMARY KEY(session,native));
WITH legacy AS (SELECT u.session,u.turns-(SELECT COUNT(*) FROM grant_turns t WHERE t.session=u.session AND t.command!='') AS n FROM grant_usage u JOIN sessions s ON s.id=u.session WHERE s.provider IN ('opencode','acp')), turns AS (SELECT r.session,j.value->>'turn_id' AS cmd,r.incarnation,MIN(r.rowid) AS pos,l.n FROM legacy l JOIN provider_records r ON r.session=l.session JOIN json_each(r.data) j WHERE l.n>0 AND j.value->>'name'='korvo-turn-state' AND j.value->>'turn_id'!='' AND NOT EXISTS(SELECT 1 FROM grant_turns t WHERE t.session=r.session AND t.command=j.value->>'turn_id') GROUP BY r.session,cmd,r.incarnation), ranked AS (SELECT *,ROW_NUMBER() OVER(PARTITION BY session ORDER BY pos DESC) AS age FROM turns) INSERT INTO grant_old_turns(session,command,incarnation,position,legacy) SELECT session,cmd,incarnation,pos,n FROM ranked WHERE age<=n;
UPDATE meta SET value='92726f1cc3dd12f9' WHERE key='schema_digest';
PRAGMA user_version=12;
