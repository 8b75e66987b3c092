-- What a session may do unasked, and what it has used of that.
CREATE TABLE agent_grants(id TEXT PRIMARY KEY,session TEXT NOT NULL REFERENCES sessions(id),scope TEXT NOT NULL CHECK(scope IN ('tree','session')),policy TEXT NOT NULL,created_by TEXT NOT NULL,revoked INTEGER NOT NULL DEFAULT 0);
CREATE INDEX agent_grants_subject ON agent_grants(session);
CREATE TABLE grant_decisions(sequence INTEGER PRIMARY KEY,session TEXT NOT NULL,request TEXT NOT NULL,grant_id TEXT NOT NULL,rule TEXT NOT NULL,outcome TEXT NOT NULL);
CREATE TABLE grant_usage(session TEXT PRIMARY KEY,turns INTEGER NOT NULL DEFAULT 0,token_turn INTEGER NOT NULL DEFAULT 0,cost_turn INTEGER NOT NULL DEFAULT 0,token_report TEXT NOT NULL DEFAULT '',cost_report TEXT NOT NULL DEFAULT '',elapsed INTEGER NOT NULL DEFAULT 0,started INTEGER);
INSERT INTO grant_usage(session,started) SELECT id,CASE WHEN state!='ended' THEN unixepoch() END FROM sessions;
CREATE TRIGGER grant_usage_insert AFTER INSERT ON sessions BEGIN INSERT INTO grant_usage(session,started) VALUES(NEW.id,unixepoch()); END;
CREATE TRIGGER grant_usage_state AFTER UPDATE OF state ON sessions WHEN (NEW.state='ended')!=(OLD.state='ended') BEGIN UPDATE grant_usage SET elapsed=elapsed+CASE WHEN NEW.state='ended' THEN MAX(0,unixepoch()-COALESCE(started,unixepoch())) ELSE 0 END,started=CASE WHEN NEW.state!='ended' THEN unixepoch() END WHERE session=NEW.id; END;
CREATE TRIGGER grant_usage_turn AFTER UPDATE OF turn_id ON provider_sessions WHEN NEW.turn_id!='' AND NEW.turn_id!=OLD.turn_id BEGIN UPDATE grant_usage SET turns=turns+1 WHERE session=NEW.session; END;
CREATE TRIGGER grant_usage_first_turn AFTER INSERT ON provider_sessions WHEN NEW.turn_id!='' BEGIN UPDATE grant_usage SET turns=turns+1 WHERE session=NEW.session; END;
CREATE TABLE grant_samples(session TEXT NOT NULL,basis TEXT NOT NULL,native_session TEXT NOT NULL,sample TEXT NOT NULL,tokens INTEGER NOT NULL,cost INTEGER,PRIMARY KEY(session,basis,native_session,sample));
CREATE TABLE grant_reviews(session TEXT NOT NULL,incarnation TEXT NOT NULL,request TEXT NOT NULL,tool TEXT NOT NULL,PRIMARY KEY(session,incarnation,request));
CREATE INDEX grant_decisions_request ON grant_decisions(session,request,sequence);
UPDATE meta SET value='73c6fb991615b8e0' WHERE key='schema_digest';
PRAGMA user_version=7;
