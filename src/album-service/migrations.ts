/** Each entry runs once, in order; a released one never changes. Times are in milliseconds. */
export const migrations = [
  `CREATE TABLE settings (name TEXT PRIMARY KEY, value TEXT NOT NULL) STRICT;
   CREATE TABLE users (
     id INTEGER PRIMARY KEY AUTOINCREMENT,
     phone TEXT NOT NULL UNIQUE,
     nickname TEXT NOT NULL DEFAULT '',
     pan_bound INTEGER NOT NULL DEFAULT 0,
     created_at INTEGER NOT NULL
   ) STRICT;
   CREATE TABLE sessions (
     id INTEGER PRIMARY KEY,
     user_id INTEGER NOT NULL REFERENCES users ON DELETE CASCADE,
     device_id TEXT NOT NULL,
     ended TEXT CHECK (ended IN ('left', 'other-device'))
   ) STRICT;
   CREATE TABLE tokens (
     number INTEGER PRIMARY KEY AUTOINCREMENT,
     hash TEXT NOT NULL UNIQUE,
     session_id INTEGER NOT NULL REFERENCES sessions ON DELETE CASCADE,
     issued_at INTEGER NOT NULL,
     ends_at INTEGER
   ) STRICT;`,

  // What ends in "_key" names a file in the service's folder; an empty or missing one, none. Files lie in
  // folders of their album or user, and go with them.
  `CREATE TABLE albums (
     id INTEGER PRIMARY KEY AUTOINCREMENT,
     owner_id INTEGER NOT NULL REFERENCES users ON DELETE CASCADE,
     name TEXT NOT NULL,
     -- As clients send them, with their offset.
     activity_start_time TEXT NOT NULL,
     activity_end_time TEXT NOT NULL,
     address TEXT NOT NULL DEFAULT '',
     description TEXT NOT NULL DEFAULT '',
     invitation_code TEXT NOT NULL UNIQUE,
     has_password INTEGER NOT NULL DEFAULT 0,
     password TEXT NOT NULL DEFAULT '',
     manual_retouch INTEGER NOT NULL DEFAULT 1,
     ai_retouch INTEGER NOT NULL DEFAULT 0,
     -- Of the catalogue that the service carries; 0: none.
     theme_id INTEGER NOT NULL DEFAULT 0,
     -- The media may also be addresses outside.
     is_open_screen INTEGER NOT NULL DEFAULT 0,
     open_screen_image TEXT NOT NULL DEFAULT '',
     has_preface INTEGER NOT NULL DEFAULT 0,
     preface_media_type TEXT NOT NULL DEFAULT 'image' CHECK (preface_media_type IN ('image', 'video')),
     preface_image TEXT NOT NULL DEFAULT '',
     preface_video TEXT NOT NULL DEFAULT '',
     has_share_cover INTEGER NOT NULL DEFAULT 0,
     share_cover_image TEXT NOT NULL DEFAULT '',
     -- The change stamp: each accepted change of this row counts it up.
     version INTEGER NOT NULL DEFAULT 1,
     created_at INTEGER NOT NULL,
     -- Set while the album lies in the trash.
     deleted_at INTEGER
   ) STRICT;
   CREATE INDEX albums_of_owner ON albums (owner_id);
   -- A database that begins anew must not give an album the number of an old one, whose folder and project
   -- are still on the user's machines: numbers begin with the time, in steps of ten seconds.
   INSERT INTO sqlite_sequence (name, seq) VALUES ('albums', max(0, unixepoch() - 1735689600) / 10);

   -- Who joined; the owner is none of them.
   CREATE TABLE members (
     album_id INTEGER NOT NULL REFERENCES albums ON DELETE CASCADE,
     user_id INTEGER NOT NULL REFERENCES users ON DELETE CASCADE,
     joined_at INTEGER NOT NULL,
     PRIMARY KEY (album_id, user_id)
   ) STRICT, WITHOUT ROWID;
   CREATE INDEX albums_of_member ON members (user_id);

   CREATE TABLE view_settings (
     id INTEGER PRIMARY KEY,
     album_id INTEGER NOT NULL UNIQUE REFERENCES albums ON DELETE CASCADE,
     display_enabled INTEGER NOT NULL,
     manual_view_count INTEGER NOT NULL,
     auto_increase_enabled INTEGER NOT NULL,
     increase_hours INTEGER NOT NULL,
     hourly_increase_rate INTEGER NOT NULL
   ) STRICT;

   CREATE TABLE categories (
     id INTEGER PRIMARY KEY AUTOINCREMENT,
     album_id INTEGER NOT NULL REFERENCES albums ON DELETE CASCADE,
     name TEXT NOT NULL,
     description TEXT NOT NULL DEFAULT '',
     is_default INTEGER NOT NULL DEFAULT 0
   ) STRICT;
   CREATE INDEX categories_of_album ON categories (album_id);
   CREATE UNIQUE INDEX default_category ON categories (album_id) WHERE is_default = 1;

   -- An original and what was made of it, in one record. Its number is part of its name on the machines.
   CREATE TABLE records (
     id INTEGER PRIMARY KEY AUTOINCREMENT,
     album_id INTEGER NOT NULL REFERENCES albums ON DELETE CASCADE,
     -- None: the default one.
     category_id INTEGER REFERENCES categories ON DELETE SET NULL,
     file_name TEXT NOT NULL,
     -- None: a finished photo whose original never was in the album.
     original_key TEXT,
     original_size INTEGER NOT NULL DEFAULT 0,
     finished_key TEXT,
     -- As the album's viewers read it.
     finished_name TEXT NOT NULL DEFAULT '',
     finished_size INTEGER NOT NULL DEFAULT 0,
     finished_at INTEGER,
     finished_by INTEGER REFERENCES users ON DELETE SET NULL,
     rejected INTEGER NOT NULL DEFAULT 0,
     hidden INTEGER NOT NULL DEFAULT 0,
     created_at INTEGER NOT NULL
   ) STRICT;
   CREATE INDEX records_of_album ON records (album_id);
   CREATE INDEX records_of_category ON records (category_id);
   CREATE INDEX records_finished_by ON records (finished_by);

   -- Originals that a machine has told to have saved: they no longer wait for it.
   CREATE TABLE saved_originals (
     record_id INTEGER NOT NULL REFERENCES records ON DELETE CASCADE,
     device_id TEXT NOT NULL,
     PRIMARY KEY (record_id, device_id)
   ) STRICT, WITHOUT ROWID;

   -- Machines at work on an album.
   CREATE TABLE presence (
     album_id INTEGER NOT NULL REFERENCES albums ON DELETE CASCADE,
     device_id TEXT NOT NULL,
     seen_at INTEGER NOT NULL,
     PRIMARY KEY (album_id, device_id)
   ) STRICT, WITHOUT ROWID;

   -- By name, since a project may hold photos of which the album knows nothing.
   CREATE TABLE claims (
     album_id INTEGER NOT NULL REFERENCES albums ON DELETE CASCADE,
     -- In the form in which names are compared.
     name_key TEXT NOT NULL,
     file_name TEXT NOT NULL,
     device_id TEXT NOT NULL,
     device_name TEXT NOT NULL,
     ends_at INTEGER NOT NULL,
     PRIMARY KEY (album_id, name_key)
   ) STRICT, WITHOUT ROWID;

   -- A logo of an album, or of a user's library.
   CREATE TABLE watermarks (
     id INTEGER PRIMARY KEY AUTOINCREMENT,
     album_id INTEGER REFERENCES albums ON DELETE CASCADE,
     user_id INTEGER REFERENCES users ON DELETE CASCADE,
     name TEXT NOT NULL,
     image_key TEXT NOT NULL,
     position TEXT NOT NULL,
     opacity REAL NOT NULL,
     scale REAL NOT NULL,
     CHECK ((album_id IS NULL) <> (user_id IS NULL))
   ) STRICT;
   CREATE INDEX watermarks_of_album ON watermarks (album_id);
   CREATE INDEX watermarks_of_user ON watermarks (user_id);

   -- Users' libraries.
   CREATE TABLE stickers (
     id INTEGER PRIMARY KEY AUTOINCREMENT,
     user_id INTEGER NOT NULL REFERENCES users ON DELETE CASCADE,
     name TEXT NOT NULL,
     image_key TEXT NOT NULL,
     width INTEGER NOT NULL,
     height INTEGER NOT NULL
   ) STRICT;
   CREATE INDEX stickers_of_user ON stickers (user_id);

   CREATE TABLE decorations (
     id INTEGER PRIMARY KEY AUTOINCREMENT,
     album_id INTEGER NOT NULL REFERENCES albums ON DELETE CASCADE,
     -- It may be that of a member who has left, so the album holds its own copy of the picture.
     sticker_id INTEGER NOT NULL,
     image_key TEXT NOT NULL,
     pos_x REAL NOT NULL,
     pos_y REAL NOT NULL,
     width_ratio REAL NOT NULL,
     height_ratio REAL NOT NULL,
     rotation REAL NOT NULL,
     opacity REAL NOT NULL,
     z_index INTEGER NOT NULL,
     -- Both as JSON.
     variants TEXT NOT NULL DEFAULT '{}',
     geometry TEXT
   ) STRICT;
   CREATE INDEX decorations_of_album ON decorations (album_id);

   CREATE TABLE packs (
     id INTEGER PRIMARY KEY AUTOINCREMENT,
     album_id INTEGER NOT NULL REFERENCES albums ON DELETE CASCADE,
     status TEXT NOT NULL CHECK (status IN ('pending', 'running', 'success', 'partial', 'failed')),
     -- Names the pack in its link, and can't be guessed.
     link_token TEXT NOT NULL UNIQUE,
     password TEXT NOT NULL,
     error TEXT NOT NULL DEFAULT '',
     created_at INTEGER NOT NULL
   ) STRICT;
   CREATE INDEX packs_of_album ON packs (album_id);
   -- What a pack is made of, under names of which no two are alike. A restart goes on with those that wait.
   CREATE TABLE pack_files (
     pack_id INTEGER NOT NULL REFERENCES packs ON DELETE CASCADE,
     file_name TEXT NOT NULL COLLATE NOCASE,
     record_id INTEGER NOT NULL,
     status TEXT NOT NULL DEFAULT 'waiting' CHECK (status IN ('waiting', 'done', 'failed')),
     PRIMARY KEY (pack_id, file_name)
   ) STRICT, WITHOUT ROWID;`,

  `-- The stickers as they were when the pack began, as JSON.
   ALTER TABLE packs ADD COLUMN decorations TEXT NOT NULL DEFAULT '[]';
   ALTER TABLE pack_files ADD COLUMN file_key TEXT;`,

  `-- Counts up with each change of a photo in its album, so that clients can read only what is new to them.
   ALTER TABLE records ADD COLUMN change INTEGER NOT NULL DEFAULT 0;
   UPDATE records SET change = id;
   CREATE INDEX records_by_change ON records (album_id, change);
   CREATE TRIGGER record_added AFTER INSERT ON records BEGIN
     UPDATE records SET change = 1 + (SELECT max(change) FROM records WHERE album_id = new.album_id)
     WHERE id = new.id;
   END;
   CREATE TRIGGER record_changed AFTER UPDATE OF finished_key, rejected, hidden ON records BEGIN
     UPDATE records SET change = 1 + (SELECT max(change) FROM records WHERE album_id = new.album_id)
     WHERE id = new.id;
   END;
   CREATE TRIGGER original_saved AFTER INSERT ON saved_originals BEGIN
     UPDATE records SET change = 1 + (SELECT max(change) FROM records AS r WHERE r.album_id = records.album_id)
     WHERE id = new.record_id;
   END;
   CREATE TRIGGER original_missed AFTER DELETE ON saved_originals BEGIN
     UPDATE records SET change = 1 + (SELECT max(change) FROM records AS r WHERE r.album_id = records.album_id)
     WHERE id = old.record_id;
   END;`,

  `-- The device from which the finished photo came.
   ALTER TABLE records ADD COLUMN finished_on TEXT;`,

  `-- The finished picture that was packed: it may have come after the pack began.
   ALTER TABLE pack_files ADD COLUMN packed_from TEXT;`,

  `-- For the client's page, made with the pack. Those of an older one are made when they are first looked at.
   ALTER TABLE pack_files ADD COLUMN small_key TEXT;
   ALTER TABLE pack_files ADD COLUMN large_key TEXT;
   ALTER TABLE pack_files ADD COLUMN ratio REAL NOT NULL DEFAULT 1.5;
   ALTER TABLE pack_files ADD COLUMN tint TEXT NOT NULL DEFAULT '#8888';
   -- Of the whole photo, in bytes.
   ALTER TABLE pack_files ADD COLUMN size INTEGER;`,

  `-- The first number that this database has given to an album: lower ones are those of another database.
   INSERT INTO settings (name, value)
     SELECT 'first_album', coalesce((SELECT min(id) FROM albums), seq + 1)
     FROM sqlite_sequence WHERE name = 'albums';`,

  `-- The change with which the finished photo came: clocks don't tell what another machine has seen.
   ALTER TABLE records ADD COLUMN finished_change INTEGER NOT NULL DEFAULT 0;
   UPDATE records SET finished_change = change WHERE finished_key IS NOT NULL;`,
];
