import { hash } from "node:crypto";
import type { TempDatabase } from "../../framework/temp-database.ts";
import { DatasourceSubtypes } from "../../shared/vocabulary/datasource-subtypes.ts";
import { checksumOf } from "./checksum-of.ts";
import { FULL_NAME, OWN_ID_OF_CONTACT, pairContacts } from "./pair-contacts.ts";
import { isUnpaired, NEW, OLD, SIDES, type Side, selectPairs } from "./sides.ts";

/** A text of so many characters is like no other. */
export const TELLING_LENGTH = 200;
/** The checksum of all that say nothing. */
export const EMPTY_FILE = hash("sha256", "");

const FILES = "('Document', 'File')";

const createTable = ({ entries }: Side) => `
  CREATE TEMP TABLE ${entries} (
    id INTEGER PRIMARY KEY, uid TEXT UNIQUE, is_entry INTEGER, place INTEGER, type TEXT,
    -- What the source itself tells it by, if that is not its name.
    own_id TEXT,
    full_name TEXT,
    checksum TEXT,
    -- As its source tells it.
    date INTEGER,
    -- The name of the block that holds it, or the path in its own name.
    folder TEXT,
    file_name TEXT,
    -- The chosen file that it came from.
    source_file TEXT,
    -- How much text lies below its title.
    texts INTEGER NOT NULL DEFAULT 0, bytes INTEGER NOT NULL DEFAULT 0,
    -- The digest of that text, or of the title where there is none.
    text TEXT,
    characters INTEGER
  )`;

const DAY_MS = 24 * 60 * 60 * 1000;
// Earlier imports have stored a whole day as it began where the computer was. All have the same day in Greenwich nearby.
const START = `
  iif(metadata ->> '$.entity.properties.is_all_day', round((dates ->> '$.startDate') / ${DAY_MS}.0) * ${DAY_MS},
    dates ->> '$.startDate')`;

// Calendars share invitations, of which each has its own, and a series isn't one of its dates.
const TYPE = `
  coalesce(metadata ->> '$.entity.type', '') || iif(
    metadata ->> '$.entity.subtype' = '${DatasourceSubtypes.ICalendar.event}',
    ' in ' || coalesce(container, '') || iif(metadata ->> '$.original.recurrenceid' IS NULL, '', ' once'), '')`;

const describe = ({ blocks, unmatched, entries }: Side) => `
  INSERT INTO ${entries} (id, uid, is_entry, place, type, own_id, full_name, checksum, date, folder, file_name,
    source_file)
  SELECT id, source_uid, is_entry, sequence,
    ${TYPE},
    coalesce(nullif(metadata ->> '$.entity.properties.message_id', ''), metadata ->> '$.original.guid',
      -- Single dates of a series share its id.
      iif(metadata ->> '$.entity.type' = 'Event',
        metadata ->> '$.original.uid' || coalesce(' ' || (metadata ->> '$.original.recurrenceid'), ''), NULL),
      ${OWN_ID_OF_CONTACT},
      iif(metadata ->> '$.entity.type' IN ${FILES}, id_in_name(source_uid), NULL),
      -- Only the name of its file tells a calendar without events from others.
      iif(metadata ->> '$.entity.properties.event_count' = 0, 'empty calendar', NULL)),
    ${FULL_NAME},
    ${checksumOf("metadata")},
    -- An appointment is told by its own day. Where no time is known, it is the epoch.
    coalesce(${START}, nullif(ctime, 0)),
    coalesce(container, folder_in(source_uid)), file_name_in(source_uid),
    coalesce(metadata ->> '$.processed_data.sourceFileName', metadata ->> '$.sourceFile')
  FROM (
    SELECT own.id, source_uid, is_entry, sequence, container, ctime,
      iif(json_valid(metadata), metadata, '{}') AS metadata,
      iif(json_valid(additional_dates), additional_dates, '{}') AS dates
    FROM ${unmatched} AS found CROSS JOIN ${blocks} AS own USING (id)
    WHERE found.entry IS NULL AND id NOT IN (SELECT id FROM ${entries})
  )`;

const measureTexts = ({ blocks, unmatched, entries }: Side) => `
  UPDATE ${entries} AS entry SET texts = found.texts, bytes = found.bytes
  FROM (
    SELECT text.entry, count(*) AS texts, sum(octet_length(own.content)) AS bytes
    FROM ${unmatched} AS text CROSS JOIN ${blocks} AS own USING (id) WHERE text.entry IS NOT NULL GROUP BY text.entry
  ) AS found
  WHERE entry.uid = found.entry`;

// Of most entries the length alone tells that they have no counterpart. In the same file, other texts may be read now.
const digestTexts = ({ blocks, unmatched, entries }: Side, other: Side) => `
  UPDATE ${entries} AS entry SET text = digest(found.text), characters = found.characters
  FROM (
    SELECT text.entry, group_concat(digest(own.content), '' ORDER BY text.place, own.content) AS text,
      sum(length(own.content)) AS characters
    FROM ${entries} AS entry
    CROSS JOIN ${unmatched} AS text ON text.entry = entry.uid CROSS JOIN ${blocks} AS own ON own.id = text.id
    WHERE entry.text IS NULL AND (
      (entry.type, entry.texts, entry.bytes) IN (SELECT type, texts, bytes FROM ${other.entries})
      OR (entry.type, entry.checksum) IN (SELECT type, checksum FROM ${other.entries}))
    GROUP BY text.entry
  ) AS found
  WHERE entry.uid = found.entry`;

/** Many bookmarks are called "Login". */
export const titleOf = (block: string): string =>
  `${block}.content || coalesce(
    iif(json_valid(${block}.metadata), ${block}.metadata ->> '$.entity.properties.url', ''), '')`;
const TITLE = titleOf("own");

const digestTitles = ({ blocks, entries }: Side) => `
  UPDATE ${entries} AS entry
  SET text = coalesce(entry.checksum, iif(entry.type <> 'File', digest(${TITLE}), NULL)),
    characters = iif(entry.checksum IS NULL, length(${TITLE}),
      iif(entry.checksum = '${EMPTY_FILE}', 0, ${TELLING_LENGTH}))
  FROM ${blocks} AS own WHERE own.id = entry.id AND entry.texts = 0 AND entry.text IS NULL`;

const unpairedEntries = (condition: string) => (side: Side) =>
  `SELECT * FROM ${side.entries} WHERE is_entry AND ${isUnpaired(side)} AND ${condition}`;

const HAS_ID = "own_id <> ''";
// Mails never get another id, however alike two of the same second are.
const HAS_DATE = "date IS NOT NULL AND (type <> 'Email' OR own_id IS NULL)";
const HAS_CHECKSUM = "checksum IS NOT NULL";
// Two mails may say the same, as reminders do: what has an id of its own is another one under another id and date. But of a
// file, somebody may have taken the id out of its name.
const IS_UNMISTAKABLE = `characters >= ${TELLING_LENGTH} AND (own_id IS NULL OR type IN ${FILES})`;
const SAME_TEXT = ["type", "text"];
// The same card. Some programs give it another id in each export.
const IS_CARD = "type = 'Contact' AND texts > 0";

type Rule = readonly [condition: string, sameIn: readonly string[]];

const IS_MAIL = "type = 'Email' AND own_id <> ''";

/** Drafts of a mail have the same id, and some programs give one to all of their mails. */
const RULES_FOR_MAILS: readonly Rule[] = [
  [IS_MAIL, ["own_id", "source_file", "text"]],
  [IS_MAIL, ["own_id", "text"]],
  [IS_MAIL, ["own_id", "date"]],
];

/** The first that fits counts. Of equal ones, those with the same file name belong together. */
const RULES: readonly Rule[] = [
  // Address books share people, of which each has its own.
  [HAS_ID, ["type", "own_id", "source_file"]],
  [HAS_ID, ["type", "own_id", "folder"]],
  [HAS_ID, ["type", "own_id", "text"]],
  [HAS_ID, ["type", "own_id"]],
  [HAS_DATE, [...SAME_TEXT, "date", "file_name"]],
  [HAS_DATE, [...SAME_TEXT, "date"]],
  // A newer version may read other texts in the same file.
  [HAS_CHECKSUM, ["type", "checksum", "file_name"]],
  [HAS_CHECKSUM, ["type", "checksum", "date"]],
  [`${HAS_CHECKSUM} AND characters >= ${TELLING_LENGTH}`, ["type", "checksum"]],
  [IS_UNMISTAKABLE, [...SAME_TEXT, "file_name"]],
  [IS_UNMISTAKABLE, SAME_TEXT],
  [IS_CARD, [...SAME_TEXT, "full_name"]],
];

// Messages have names of their own, whatever their chat is called.
const PAIR_BY_KEPT_TEXTS = `
  INSERT OR IGNORE INTO pair
  SELECT old_id, new_id FROM (
    SELECT old.id AS old_id, new.id AS new_id, old.uid, count(*) AS received
    FROM gone_entry AS old CROSS JOIN previous_state AS text ON text.container = old.uid
    CROSS JOIN new_state AS kept ON kept.source_uid = text.source_uid
    CROSS JOIN new_entry AS new ON new.uid = kept.container AND new.type = old.type AND new.uid <> old.uid
    WHERE old.is_entry AND new.is_entry AND NOT text.is_entry
      AND old.id NOT IN (SELECT old_id FROM pair) AND new.id NOT IN (SELECT new_id FROM pair)
    GROUP BY old.id, new.id
  )
  WHERE received * 2 > (SELECT count(*) FROM previous_state WHERE container = uid AND NOT is_entry)
  ORDER BY received DESC`;

const idsOfLeftMails = (side: Side) =>
  `SELECT own_id FROM ${side.entries} WHERE ${IS_MAIL} AND ${isUnpaired(side)}`;
const LEFT_IDS = `${idsOfLeftMails(OLD)} INTERSECT ${idsOfLeftMails(NEW)}`;

const MESSAGE_ID = "iif(json_valid(metadata), metadata ->> '$.entity.properties.message_id', NULL)";
const FORGET_SHARED_IDS = `
  UPDATE new_entry SET own_id = '' WHERE ${IS_MAIL} AND ${isUnpaired(NEW)} AND own_id IN (
    SELECT ${MESSAGE_ID} FROM new_state AS new
    WHERE is_entry AND ${MESSAGE_ID} IN (${LEFT_IDS}) AND (
      id IN (SELECT new_id FROM pair)
      OR EXISTS (SELECT 1 FROM previous_state AS old WHERE old.source_uid = new.source_uid)))`;

/** For all that are not described yet. */
export function describeEntries(tempDb: TempDatabase): void {
  for (const [side] of SIDES) tempDb.run(describe(side));
}

/** Finds out what those say that may have a counterpart. */
export function digestEntries(tempDb: TempDatabase): void {
  for (const [side, other] of SIDES) {
    tempDb.run(digestTexts(side, other));
    tempDb.run(digestTitles(side));
  }
}

/** Describes all whose names only one of the two states has. */
export function describeUnmatchedEntries(tempDb: TempDatabase): void {
  for (const [side] of SIDES) tempDb.run(createTable(side));
  describeEntries(tempDb);
  for (const [side] of SIDES) tempDb.run(measureTexts(side));
  digestEntries(tempDb);
}

/** Finds out which entries are the same under another name. */
export function pairEntries(tempDb: TempDatabase): void {
  tempDb.run(PAIR_BY_KEPT_TEXTS);
  applyRules(tempDb, RULES_FOR_MAILS);
  // A new mail is not the one that is gone because both have the id of a third that is still there.
  if (tempDb.get(`${LEFT_IDS} LIMIT 1`)) tempDb.run(FORGET_SHARED_IDS);
  applyRules(tempDb, RULES);
  pairContacts(tempDb);
}

/** A browser that takes over those of another one may date them anew. Beside each other, both have their own. */
export function pairRedatedBookmarks(tempDb: TempDatabase): void {
  applyRules(tempDb, [["type = 'Bookmark' AND texts = 0", SAME_TEXT]]);
}

function applyRules(tempDb: TempDatabase, rules: readonly Rule[]): void {
  for (const [condition, sameIn] of rules) {
    tempDb.run(`INSERT INTO pair ${selectPairs(unpairedEntries(condition), sameIn)}`);
  }
}
