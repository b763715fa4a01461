import type { TempDatabase } from "../../framework/temp-database.ts";
import { neighboursIn, shareOf } from "../../shared/source-files/share-of-text.ts";
import { toPlainName } from "../../shared/to-plain-name.ts";
import { isFromElsewhere } from "../gate/places-of-entries.ts";
import { isUnpaired, NEW, OLD, type Side } from "./sides.ts";

const HALF = 0.5;

const leftFiles = (side: Side) => `
  SELECT entry.id, uid, type, plain_name(file_name) AS name FROM ${side.entries} AS entry
  CROSS JOIN ${side.blocks} AS own USING (id)
  WHERE entry.is_entry AND texts > 0 AND type IN ('Document', 'File', 'Note') AND ${isUnpaired(side)}
    AND NOT ${isFromElsewhere("own")}`;

const FIND_NAMESAKES = `
  WITH old AS MATERIALIZED (${leftFiles(OLD)}), new AS MATERIALIZED (${leftFiles(NEW)})
  SELECT old.id AS oldId, old.uid AS oldUid, new.id AS newId, new.uid AS newUid FROM old JOIN new USING (type, name)`;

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
