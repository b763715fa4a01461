import type { PieceContext } from "../pieces/piece-context.ts";

interface AnsweredText {
  readonly uid: string;
  /** The beginning of it. */
  readonly content: string;
}

const ANSWERED = `
  SELECT source_uid AS uid, substr(content, 1, 200) AS content FROM source_blocks
  WHERE root_id = :rootId AND source_uid IN (
    SELECT coalesce(metadata ->> '$.processed_data.reply_to_uid', metadata ->> '$.original.thread_originator_guid')
    FROM source_blocks
    WHERE root_id = :rootId AND json_valid(metadata)
      AND (instr(metadata, '"reply_to_uid":"') OR instr(metadata, '"thread_originator_guid":"')))`;

/** What the messages of a tree answer in it. All of that is read when the first of them asks: few trees have any. */
export class AnsweredTexts {
  readonly #tempDb: PieceContext["tempDb"];
  readonly #rootId: number;
  #texts: ReadonlyMap<string, string> | undefined;

  constructor(tempDb: PieceContext["tempDb"], rootId: number) {
    this.#tempDb = tempDb;
    this.#rootId = rootId;
  }

  find(uid: string): string | undefined {
    this.#texts ??= this.#read();
    return this.#texts.get(uid);
  }

  #read(): ReadonlyMap<string, string> {
    const statement = this.#tempDb.raw.prepare<[{ rootId: number }], AnsweredText>(ANSWERED);
    return new Map(statement.all({ rootId: this.#rootId }).map(({ uid, content }) => [uid, content]));
  }
}
