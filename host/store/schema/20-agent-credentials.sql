-- What a running agent signs in with, and what a new host process needs to take it over.
CREATE TABLE agent_credentials(session TEXT NOT NULL REFERENCES sessions(id),incarnation TEXT NOT NULL PRIMARY KEY,digest BLOB NOT NULL CHECK(length(digest)=32));
CREATE TRIGGER agent_credential_end AFTER UPDATE OF state,incarnation ON sessions WHEN NEW.state='ended' OR NEW.incarnation!=OLD.incarnation BEGIN DELETE FROM agent_credentials WHERE incarnation=OLD.incarnation; END;
CREATE TABLE agent_pending_notes(child TEXT NOT NULL REFERENCES sessions(id),kind TEXT NOT NULL,note_id TEXT NOT NULL UNIQUE,PRIMARY KEY(child,kind));
CREATE TABLE runtime_checkpoints(session TEXT PRIMARY KEY REFERENCES sessions(id),incarnation TEXT NOT NULL UNIQUE,ready INTEGER NOT NULL DEFAULT 0 CHECK(ready IN (0,1)),codec BLOB,tracker BLOB,checkpoint BLOB,partial BLOB,position INTEGER,port INTEGER NOT NULL DEFAULT 0,credential BLOB,columns INTEGER NOT NULL DEFAULT 80,rows INTEGER NOT NULL DEFAULT 24);
CREATE TRIGGER runtime_checkpoint_end AFTER UPDATE OF state,incarnation ON sessions WHEN NEW.state='ended' OR NEW.incarnation!=OLD.incarnation BEGIN DELETE FROM runtime_checkpoints WHERE session=OLD.id AND incarnation=OLD.incarnation; END;
UPDATE meta SET value='792d83096451a3f2' WHERE key='schema_digest';
PRAGMA user_version=20;
