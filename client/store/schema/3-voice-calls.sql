-- What was said in voice calls, with an index of its words.
CREATE TABLE IF NOT EXISTS voice_call_turns(id INTEGER PRIMARY KEY,conversation TEXT NOT NULL,turn_index INTEGER NOT NULL CHECK(turn_index>0),speaker TEXT NOT NULL CHECK(speaker IN('person','assistant')),recorded_at INTEGER NOT NULL CHECK(recorded_at>0),text TEXT NOT NULL,UNIQUE(conversation,turn_index));
CREATE INDEX IF NOT EXISTS voice_call_turns_recent ON voice_call_turns(recorded_at DESC,id DESC);
CREATE VIRTUAL TABLE IF NOT EXISTS voice_call_turns_fts USING fts5(text,content='voice_call_turns',content_rowid='id',tokenize='unicode61 remove_diacritics 2');
CREATE TRIGGER IF NOT EXISTS voice_call_turns_ai AFTER INSERT ON voice_call_turns BEGIN INSERT INTO voice_call_turns_fts(rowid,text) VALUES(new.id,new.text);END;
CREATE TRIGGER IF NOT EXISTS voice_call_turns_ad AFTER DELETE ON voice_call_turns BEGIN INSERT INTO voice_call_turns_fts(voice_call_turns_fts,rowid,text) VALUES('delete',old.id,old.text);END;
CREATE TRIGGER IF NOT EXISTS voice_call_turns_au AFTER UPDATE OF text ON voice_call_turns BEGIN INSERT INTO voice_call_turns_fts(voice_call_turns_fts,rowid,text) VALUES('delete',old.id,old.text);INSERT INTO voice_call_turns_fts(rowid,text) VALUES(new.id,new.text);END;
PRAGMA user_version=3;
