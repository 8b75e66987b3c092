-- A new database, as version 2 had it; the next step brings it to today's.

-- What this computer has of each conversation: the events, up to where they are whole (`cursors`), the stretches that
-- the host no longer had, and where the thread goes on without reading all of them again.
CREATE TABLE cursors(target BLOB PRIMARY KEY CHECK(length(target)=48),sequence INTEGER NOT NULL CHECK(sequence>=0));
CREATE TABLE events(target BLOB NOT NULL,sequence INTEGER NOT NULL,message BLOB NOT NULL CHECK(length(message)=16),kind INTEGER NOT NULL,data BLOB NOT NULL,PRIMARY KEY(target,sequence));
CREATE TABLE replica_retention_gaps(target BLOB NOT NULL,after_cursor INTEGER NOT NULL,through_cursor INTEGER NOT NULL,PRIMARY KEY(target,after_cursor,through_cursor));
CREATE TABLE projection_checkpoints(target BLOB PRIMARY KEY CHECK(length(target)=48),cursor INTEGER NOT NULL CHECK(cursor>0),checkpoint BLOB NOT NULL CHECK(length(checkpoint)>0 AND length(checkpoint)<=67108864),omitted INTEGER NOT NULL CHECK(omitted IN(0,1)),terminal BLOB NOT NULL CHECK(length(terminal)<=262144));
CREATE TABLE saved_sessions(target BLOB PRIMARY KEY CHECK(length(target)=48),record BLOB NOT NULL);

-- What a person writes: the draft of each session, what stood there before, and what became of it when it was sent.
CREATE TABLE logical_drafts(target BLOB PRIMARY KEY CHECK(length(target)=16),text BLOB NOT NULL,revision BLOB NOT NULL);
CREATE TABLE draft_versions(target BLOB NOT NULL,revision BLOB NOT NULL,text BLOB NOT NULL,PRIMARY KEY(target,revision));
CREATE TABLE retired_drafts(target BLOB NOT NULL,revision BLOB NOT NULL,PRIMARY KEY(target,revision));
CREATE TABLE submitted_drafts(command BLOB PRIMARY KEY,target BLOB NOT NULL CHECK(length(target)=48),revision BLOB NOT NULL,text BLOB NOT NULL);
CREATE INDEX submitted_drafts_target ON submitted_drafts(target);
CREATE TABLE draft_submission_claims(target BLOB NOT NULL CHECK(length(target)=16),revision BLOB NOT NULL,command BLOB NOT NULL UNIQUE,PRIMARY KEY(target,revision));
CREATE TABLE draft_review_holds(command BLOB PRIMARY KEY,target BLOB NOT NULL CHECK(length(target)=16));
CREATE INDEX draft_review_holds_target ON draft_review_holds(target);
CREATE TABLE dictation_candidates(id BLOB PRIMARY KEY,target BLOB NOT NULL CHECK(length(target)=48),base_revision BLOB NOT NULL,revision INTEGER NOT NULL,text BLOB NOT NULL,final INTEGER NOT NULL CHECK(final IN (0,1)));
CREATE TABLE draft_import_candidates(namespace BLOB NOT NULL,id BLOB NOT NULL,target BLOB NOT NULL CHECK(length(target)=48),record BLOB NOT NULL,PRIMARY KEY(namespace,id));
CREATE TABLE draft_import_files(namespace BLOB NOT NULL,id BLOB NOT NULL,asset BLOB NOT NULL,data BLOB NOT NULL,PRIMARY KEY(namespace,id,asset));
CREATE TABLE draft_transfer_outbox(id BLOB PRIMARY KEY,target BLOB NOT NULL,record BLOB NOT NULL);

-- What was asked of each computer, with its receipt.
CREATE TABLE host_bindings(endpoint BLOB PRIMARY KEY,host BLOB NOT NULL CHECK(length(host)=16));
CREATE TABLE client_commands(id BLOB PRIMARY KEY,host BLOB NOT NULL,record BLOB NOT NULL);

-- The receipts, to be found by session, operation and state. A command that changed waits in `receipt_index_dirty` to be
-- indexed anew.
CREATE TABLE receipt_index(command BLOB PRIMARY KEY,ordinal INTEGER NOT NULL UNIQUE,host BLOB NOT NULL,target BLOB NOT NULL,logical_target BLOB NOT NULL,operation BLOB NOT NULL,state INTEGER NOT NULL);
CREATE INDEX receipt_index_host ON receipt_index(host,ordinal);
CREATE INDEX receipt_index_target ON receipt_index(target,ordinal);
CREATE INDEX receipt_index_host_operation ON receipt_index(host,operation,state);
CREATE INDEX receipt_index_unresolved ON receipt_index(host,state,ordinal);
CREATE INDEX receipt_index_decision ON receipt_index(target,operation,state);
CREATE INDEX receipt_index_logical ON receipt_index(logical_target,operation,state);
CREATE TABLE receipt_index_progress(host BLOB PRIMARY KEY,through INTEGER NOT NULL,ceiling INTEGER NOT NULL);
CREATE TABLE receipt_index_dirty(command BLOB PRIMARY KEY,host BLOB NOT NULL,ordinal INTEGER NOT NULL);
CREATE INDEX receipt_index_dirty_host ON receipt_index_dirty(host,ordinal);
CREATE TRIGGER receipt_index_insert AFTER INSERT ON client_commands BEGIN DELETE FROM receipt_index WHERE command=NEW.id; INSERT OR REPLACE INTO receipt_index_dirty VALUES(NEW.id,NEW.host,NEW.rowid); END;
CREATE TRIGGER receipt_index_update AFTER UPDATE OF record,host ON client_commands BEGIN DELETE FROM receipt_index WHERE command=NEW.id; INSERT OR REPLACE INTO receipt_index_dirty VALUES(NEW.id,NEW.host,NEW.rowid); END;
CREATE TRIGGER receipt_index_delete AFTER DELETE ON client_commands BEGIN DELETE FROM receipt_index WHERE command=OLD.id; DELETE FROM receipt_index_dirty WHERE command=OLD.id; END;

-- Files of messages.
CREATE TABLE client_assets(target BLOB NOT NULL CHECK(length(target)=48),id BLOB NOT NULL CHECK(length(id)=16),record BLOB NOT NULL,PRIMARY KEY(target,id));
CREATE TABLE client_asset_content(target BLOB NOT NULL,id BLOB NOT NULL,descriptor BLOB NOT NULL,verified INTEGER NOT NULL CHECK(verified IN (0,1)),data BLOB NOT NULL,PRIMARY KEY(target,id));
CREATE TABLE client_asset_parts(target BLOB NOT NULL,id BLOB NOT NULL,offset INTEGER NOT NULL CHECK(offset>=0),data BLOB NOT NULL,PRIMARY KEY(target,id,offset));

-- Sessions about to be started.
CREATE TABLE launch_forms(host BLOB NOT NULL CHECK(length(host)=16),id BLOB NOT NULL,revision BLOB NOT NULL,record BLOB NOT NULL,attempted INTEGER NOT NULL CHECK(attempted IN (0,1)),PRIMARY KEY(host,id));
CREATE TABLE active_launch_forms(host BLOB PRIMARY KEY CHECK(length(host)=16),id BLOB NOT NULL);

-- What a person reviewed and decided, each claimed by the one command that carries it.
CREATE TABLE reviewed_acp_configuration(command BLOB PRIMARY KEY,target BLOB NOT NULL,record BLOB NOT NULL,digest BLOB);
CREATE INDEX reviewed_acp_target ON reviewed_acp_configuration(target);
CREATE TABLE reviewed_acp_claims(target BLOB PRIMARY KEY,command BLOB NOT NULL);
CREATE TABLE saved_acp_configuration(target BLOB PRIMARY KEY,record BLOB NOT NULL);
CREATE TABLE reviewed_decisions(command BLOB PRIMARY KEY,target BLOB NOT NULL CHECK(length(target)=48),request BLOB NOT NULL,record BLOB NOT NULL,digest BLOB CHECK(digest IS NULL OR length(digest)=32));
CREATE INDEX reviewed_decisions_target ON reviewed_decisions(target);
CREATE TABLE reviewed_decision_claims(target BLOB NOT NULL CHECK(length(target)=48),request BLOB NOT NULL,command BLOB NOT NULL UNIQUE,PRIMARY KEY(target,request));
CREATE TABLE preview_reviews(id BLOB PRIMARY KEY,target BLOB NOT NULL CHECK(length(target)=48),record BLOB NOT NULL);
CREATE INDEX preview_reviews_target ON preview_reviews(target);
CREATE TABLE preview_mutations(id BLOB PRIMARY KEY,review BLOB NOT NULL REFERENCES preview_reviews(id),revoking INTEGER NOT NULL CHECK(revoking IN(0,1)),digest BLOB CHECK(digest IS NULL OR length(digest)=32),cancelled INTEGER NOT NULL DEFAULT 0);
CREATE INDEX preview_mutation_review ON preview_mutations(review);
CREATE TABLE preview_claims(target BLOB PRIMARY KEY,id BLOB NOT NULL REFERENCES preview_mutations(id));

-- Computers: how they were paired, what they last told of themselves, how trust and relay change.
CREATE TABLE enrollment_attempts(id BLOB PRIMARY KEY,host BLOB NOT NULL,credential BLOB NOT NULL UNIQUE,command BLOB NOT NULL UNIQUE,record BLOB NOT NULL);
CREATE TABLE enrollment_events(attempt BLOB NOT NULL,record BLOB NOT NULL);
CREATE INDEX enrollment_events_attempt ON enrollment_events(attempt);
CREATE TABLE host_observations(scope BLOB PRIMARY KEY,host BLOB NOT NULL CHECK(length(host)=16),record BLOB NOT NULL CHECK(length(record)<=1024),packet BLOB NOT NULL CHECK(length(packet)<=512),received_at INTEGER NOT NULL CHECK(received_at>0),clock_offset BLOB NOT NULL CHECK(length(clock_offset) IN (0,8)));
CREATE TABLE relay_upgrades(id BLOB PRIMARY KEY,original BLOB NOT NULL,digest BLOB NOT NULL,record BLOB NOT NULL,authenticated INTEGER NOT NULL DEFAULT 0,saved INTEGER NOT NULL DEFAULT 0,UNIQUE(original,digest));
CREATE TABLE trust_adoptions(id BLOB PRIMARY KEY,original BLOB NOT NULL,digest BLOB NOT NULL,invitation BLOB NOT NULL,record BLOB NOT NULL,saved INTEGER NOT NULL DEFAULT 0,denied INTEGER NOT NULL DEFAULT 0,revision INTEGER NOT NULL DEFAULT 0,observed INTEGER NOT NULL DEFAULT 0,UNIQUE(original,digest,invitation));

-- The lists of sessions and of what wants attention, as each computer last told them.
CREATE TABLE overview_scans(host BLOB NOT NULL,kind INTEGER NOT NULL,record BLOB NOT NULL,PRIMARY KEY(host,kind));
CREATE TABLE overview_rows(host BLOB NOT NULL,kind INTEGER NOT NULL,item BLOB NOT NULL,record BLOB NOT NULL,scan BLOB NOT NULL,active INTEGER NOT NULL,PRIMARY KEY(host,kind,item));
CREATE TABLE overview_dismissals(host BLOB NOT NULL,attention INTEGER NOT NULL,record BLOB NOT NULL,PRIMARY KEY(host,attention));

-- What is read aloud, and the last screen of each terminal.
CREATE TABLE narration_claims(target BLOB NOT NULL CHECK(length(target)=48),turn BLOB NOT NULL,message BLOB NOT NULL,state BLOB NOT NULL CHECK(length(state)=216),text BLOB NOT NULL,owner BLOB NOT NULL,PRIMARY KEY(target,turn,message));
CREATE TABLE terminal_screens(target BLOB PRIMARY KEY CHECK(length(target)=48),record BLOB NOT NULL);

-- All that was said, as items that can be paged and searched; built from `events`, one generation after another.
CREATE TABLE history_generations(id BLOB PRIMARY KEY,target BLOB NOT NULL,checkpoint BLOB NOT NULL,cursor INTEGER NOT NULL,goal INTEGER NOT NULL,state INTEGER NOT NULL,plan BLOB NOT NULL);
CREATE INDEX history_generation_target ON history_generations(target,state);
CREATE TABLE history_heads(target BLOB PRIMARY KEY,generation BLOB NOT NULL);
CREATE TABLE history_items(generation BLOB NOT NULL,id BLOB NOT NULL,first_sequence INTEGER NOT NULL,first_line INTEGER NOT NULL,PRIMARY KEY(generation,id));
CREATE INDEX history_item_order ON history_items(generation,first_sequence DESC,first_line DESC);
CREATE TABLE history_revisions(generation BLOB NOT NULL,id BLOB NOT NULL,sequence INTEGER NOT NULL,line INTEGER NOT NULL,header BLOB NOT NULL,metadata BLOB NOT NULL,pending INTEGER NOT NULL,request BLOB NOT NULL,PRIMARY KEY(generation,id,sequence,line));
CREATE INDEX history_pending ON history_revisions(generation,request,pending);
CREATE TABLE history_metadata(digest BLOB PRIMARY KEY,record BLOB NOT NULL,labels BLOB NOT NULL,name BLOB NOT NULL,detail BLOB NOT NULL);
CREATE TABLE history_text(generation BLOB NOT NULL,id BLOB NOT NULL,epoch_sequence INTEGER NOT NULL,epoch_line INTEGER NOT NULL,offset INTEGER NOT NULL,data BLOB NOT NULL,PRIMARY KEY(generation,id,epoch_sequence,epoch_line,offset));
CREATE TABLE history_text_gaps(generation BLOB NOT NULL,id BLOB NOT NULL,epoch_sequence INTEGER NOT NULL,epoch_line INTEGER NOT NULL,offset INTEGER NOT NULL,sequence INTEGER NOT NULL,line INTEGER NOT NULL,PRIMARY KEY(generation,id,epoch_sequence,epoch_line,offset,sequence,line));
CREATE TABLE history_gaps(generation BLOB NOT NULL,after_cursor INTEGER NOT NULL,through_cursor INTEGER NOT NULL,reason INTEGER NOT NULL,PRIMARY KEY(generation,after_cursor));

PRAGMA application_id=1263687235; -- "KRVC"
PRAGMA user_version=2;
