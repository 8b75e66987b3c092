-- How many bytes the tasks between agents keep, for each session and in all.
CREATE TABLE a2a_retention(session TEXT PRIMARY KEY,bytes INTEGER NOT NULL DEFAULT 0 CHECK(bytes>=0),floor INTEGER NOT NULL DEFAULT 0 CHECK(floor>=0));
CREATE TABLE a2a_retention_total(id INTEGER PRIMARY KEY CHECK(id=1),bytes INTEGER NOT NULL CHECK(bytes>=0));
CREATE TABLE a2a_pruned(sender TEXT NOT NULL,mid TEXT NOT NULL,PRIMARY KEY(sender,mid));
CREATE INDEX a2a_pruned_age ON a2a_pruned(sender);
CREATE INDEX a2a_task_sent ON a2a_tasks(sender);
CREATE INDEX a2a_task_received ON a2a_tasks(receiver);
INSERT INTO a2a_retention(session,bytes) SELECT who,SUM(cost) FROM (SELECT sender AS who,256 AS cost FROM a2a_tasks UNION ALL SELECT sender,octet_length(body)+octet_length(artifact)+128 FROM a2a_messages) GROUP BY who;
INSERT INTO a2a_retention_total VALUES(1,(SELECT COALESCE(SUM(bytes),0) FROM a2a_retention));
CREATE TRIGGER a2a_retained_task AFTER INSERT ON a2a_tasks BEGIN INSERT INTO a2a_retention(session,bytes) VALUES(NEW.sender,256) ON CONFLICT(session) DO UPDATE SET bytes=bytes+256; UPDATE a2a_retention_total SET bytes=bytes+256 WHERE id=1; END;
CREATE TRIGGER a2a_dropped_task AFTER DELETE ON a2a_tasks BEGIN UPDATE a2a_retention SET bytes=bytes-256 WHERE session=OLD.sender; UPDATE a2a_retention_total SET bytes=bytes-256 WHERE id=1; END;
CREATE TRIGGER a2a_retained_message AFTER INSERT ON a2a_messages BEGIN INSERT INTO a2a_retention(session,bytes) VALUES(NEW.sender,octet_length(NEW.body)+octet_length(NEW.artifact)+128) ON CONFLICT(session) DO UPDATE SET bytes=bytes+excluded.bytes; UPDATE a2a_retention_total SET bytes=bytes+octet_length(NEW.body)+octet_length(NEW.artifact)+128 WHERE id=1; END;
CREATE TRIGGER a2a_dropped_message AFTER DELETE ON a2a_messages BEGIN UPDATE a2a_retention SET bytes=bytes-octet_length(OLD.body)-octet_length(OLD.artifact)-128 WHERE session=OLD.sender; UPDATE a2a_retention_total SET bytes=bytes-octet_length(OLD.body)-octet_length(OLD.artifact)-128 WHERE id=1; END;
UPDATE meta SET value='33f767178c290d73' WHERE key='schema_digest';
PRAGMA user_version=23;
