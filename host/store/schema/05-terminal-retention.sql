-- How many bytes of terminal output each run keeps, so that the oldest can be thinned out.
CREATE TABLE terminal_retention(session TEXT NOT NULL,incarnation TEXT NOT NULL,bytes INTEGER NOT NULL CHECK(bytes>=0),touched INTEGER NOT NULL,compacted INTEGER NOT NULL DEFAULT 0 CHECK(compacted IN (0,1)),PRIMARY KEY(session,incarnation));
CREATE INDEX terminal_retention_age ON terminal_retention(compacted,touched);
CREATE TABLE terminal_retention_total(id INTEGER PRIMARY KEY CHECK(id=1),bytes INTEGER NOT NULL CHECK(bytes>=0));
CREATE TABLE terminal_screens(session TEXT NOT NULL,incarnation TEXT NOT NULL,sequence INTEGER NOT NULL,columns INTEGER NOT NULL,rows INTEGER NOT NULL,cursor_row INTEGER NOT NULL,cursor_column INTEGER NOT NULL,alternate INTEGER NOT NULL CHECK(alternate IN (0,1)),text TEXT NOT NULL,PRIMARY KEY(session,incarnation));
INSERT INTO terminal_retention(session,incarnation,bytes,touched) SELECT session,incarnation,SUM(octet_length(data)+64),MAX(rowid) FROM events WHERE kind='terminal' GROUP BY session,incarnation;
INSERT INTO terminal_retention_total VALUES(1,(SELECT COALESCE(SUM(bytes),0) FROM terminal_retention));
CREATE TRIGGER terminal_retained_insert AFTER INSERT ON events WHEN NEW.kind='terminal' BEGIN INSERT INTO terminal_retention(session,incarnation,bytes,touched) VALUES(NEW.session,NEW.incarnation,octet_length(NEW.data)+64,NEW.rowid) ON CONFLICT(session,incarnation) DO UPDATE SET bytes=bytes+excluded.bytes,touched=excluded.touched; UPDATE terminal_retention_total SET bytes=bytes+octet_length(NEW.data)+64 WHERE id=1; END;
CREATE TRIGGER terminal_retained_delete AFTER DELETE ON events WHEN OLD.kind='terminal' BEGIN UPDATE terminal_retention SET bytes=bytes-octet_length(OLD.data)-64 WHERE session=OLD.session AND incarnation=OLD.incarnation; DELETE FROM terminal_retention WHERE session=OLD.session AND incarnation=OLD.incarnation AND bytes=0; UPDATE terminal_retention_total SET bytes=bytes-octet_length(OLD.data)-64 WHERE id=1; END;
UPDATE meta SET value='12a4c89ea76e9831' WHERE key='schema_digest';
PRAGMA user_version=5;
