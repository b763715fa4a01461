import type { TempDatabase } from "../../framework/temp-database.ts";
import { neighboursIn, shareOf } from "../../shared/source-files/share-of-text.ts";
import { toPlainName } from "../../shared/to-plain-name.ts";
import { isFromElsewhere } from "../gate/places-of-entries.ts";
import { isUnpaired, NEW, OLD, type Side } from "./sides.ts";

const HALF = 0.5;
/** Each is compared with each. Of more, nobody could tell which was edited. */
const MAX_NAMESAKES = 100;

const leftFiles = (side: Side) => `
  SELECT entry.id, uid, type, own.content AS title, file_name FROM ${side.entries} AS entry
  CROSS JOIN ${side.blocks} AS own USING (id)
  WHERE entry.is_entry AND texts > 0 AND ${isUnpaired(side)} AND NOT ${isFromElsewhere("own")} AND (
    type IN ('Document', 'File', 'Note')
    OR iif(type = 'Conversation', own.metadata ->> '$.entity.subtype', NULL) = 'transcribed-speech')`;

const nameFiles = (side: Side) => `
  SELECT *, count(*) OVER (PARTITION BY type, name) AS namesakes FROM (
    SELECT id, uid, type, plain_name(iif(type = 'Conversation', title, file_name)) AS name FROM (${leftFiles(side)})
  )`;

const FIND_NAMESAKES = `
  WITH old AS MATERIALIZED (${nameFiles(OLD)}), new AS MATERIALIZED (${nameFiles(NEW)})
  SELECT old.id AS oldId, old.uid AS oldUid, new.id AS newId, new.uid AS newUid FROM old JOIN new USING (type, name)
  WHERE max(old.namesakes, new.namesakes) <= ${MAX_NAMESAKES}`;

const readTexts = ({ blocks, unmatched }: Side) => `
  SELECT content FROM ${unmatched} AS text CROSS JOIN ${blocks} USING (id) WHERE text.entry = ?`;

interface Namesakes {
  readonly oldId: number;
  readonly oldUid: string;
  readonly newId: number;
  readonly newUid: string;
}

/**
 * A file that is gone from a folder is the new one of its name, or of one that a browser has numbered, if half of its text is
 * there: somebody has filed and edited it. The most alike belong together.
 */
export function pairEditedFiles(tempDb: TempDatabase): void {
  tempDb.defineFunction("plain_name", (name) => name && toPlainName(name));
  const before = new WordsOf(OLD, tempDb);
  const now = new WordsOf(NEW, tempDb);
  const pairs = tempDb.all<Namesakes>(FIND_NAMESAKES).flatMap((pair) => {
    const share = shareOf(before.read(pair.oldUid), now.read(pair.newUid));
    return share < HALF ? [] : [{ ...pair, share }];
  });
  for (const { oldId, newId } of pairs.sort((one, other) => other.share - one.share)) {
    tempDb.run("INSERT OR IGNORE INTO pair VALUES (?, ?)", oldId, newId);
  }
}

/** Each entry is read once, however many have its name. */
class WordsOf {
  readonly #side: Side;
  readonly #tempDb: TempDatabase;
  readonly #known = new Map<string, ReadonlySet<string>>();

  constructor(side: Side, tempDb: TempDatabase) {
    this.#side = side;
    this.#tempDb = tempDb;
  }

  read(uid: string): ReadonlySet<string> {
    const known = this.#known.get(uid);
    if (known) return known;
    const texts = this.#tempDb.all<{ content: string }>(readTexts(this.#side), uid);
    const words = neighboursIn(texts.map(({ content }) => content));
    this.#known.set(uid, words);
    return words;
  }
}
