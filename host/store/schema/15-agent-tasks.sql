-- When and why attention was asked for, and tasks that agents of this host give each other.
ALTER TABLE attention ADD COLUMN summary TEXT;
ALTER TABLE attention ADD COLUMN created_at INTEGER;
CREATE INDEX attention_notify_time ON attention(session,created_at) WHERE kind='notify';
CREATE TABLE a2a_tasks(task TEXT PRIMARY KEY,context TEXT NOT NULL,sender TEXT NOT NULL REFERENCES sessions(id),receiver TEXT NOT NULL REFERENCES sessions(id),verb TEXT NOT NULL CHECK(verb IN ('ask','handoff')),state TEXT NOT NULL CHECK(state IN ('SUBMITTED','WORKING','INPUT_REQUIRED','COMPLETED','FAILED','CANCELED','REJECTED')),created INTEGER NOT NULL,updated INTEGER NOT NULL);
CREATE INDEX a2a_sender ON a2a_tasks(sender,updated);
CREATE INDEX a2a_receiver ON a2a_tasks(receiver,updated);
CREATE TABLE a2a_messages(sender TEXT NOT NULL,mid TEXT NOT NULL,task TEXT NOT NULL REFERENCES a2a_tasks(task),receiver TEXT NOT NULL,verb TEXT NOT NULL,state TEXT NOT NULL,body TEXT NOT NULL,artifact TEXT NOT NULL,held INTEGER NOT NULL,stamp INTEGER NOT NULL,command TEXT NOT NULL UNIQUE REFERENCES commands(id),PRIMARY KEY(sender,mid));
CREATE INDEX a2a_history ON a2a_messages(task);
UPDATE meta SET value='d06d19b320852111' WHERE key='schema_digest';
PRAGMA user_version=15;
