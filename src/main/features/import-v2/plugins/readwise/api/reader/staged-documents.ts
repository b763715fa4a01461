import { appendFileSync, closeSync, mkdirSync, openSync, readSync, rmSync } from "node:fs";
import { dirname } from "node:path";
import type { V3Document } from "../readwise-api-records.ts";

/** What the place of a document in the tree depends on. The rest waits on the disk: a library can be larger than memory. */
export interface StagedDocument
  extends Pick<V3Document, "id" | "parent_id" | "category" | "created_at" | "updated_at"> {
  readonly offset: number;
  readonly length: number;
}

/** Keeps fetched documents in a temporary file until all of them are known. */
export class StagedDocuments {
  readonly #path: string;
  /** By their ids: what changes meanwhile may come twice. */
  readonly #documents = new Map<string, StagedDocument>();
  #size = 0;
  #file: number | undefined;

  constructor(path: string) {
    mkdirSync(dirname(path), { recursive: true });
    this.#path = path;
  }

  get all(): readonly StagedDocument[] {
    return [...this.#documents.values()];
  }

  add(documents: readonly V3Document[]): void {
    const texts = documents.map((document) => Buffer.from(JSON.stringify(document)));
    appendFileSync(this.#path, Buffer.concat(texts));
    for (const [index, { id, parent_id, category, created_at, updated_at }] of documents.entries()) {
      const { length } = texts[index]!;
      const place = { offset: this.#size, length };
      this.#documents.set(id, { id, parent_id, category, created_at, updated_at, ...place });
      this.#size += length;
    }
  }

  read({ offset, length }: StagedDocument): V3Document {
    this.#file ??= openSync(this.#path, "r");
    const text = Buffer.allocUnsafe(length);
    readSync(this.#file, text, 0, length, offset);
    return JSON.parse(text.toString()) as V3Document;
  }

  remove(): void {
    if (this.#file !== undefined) closeSync(this.#file);
    this.#file = undefined;
    rmSync(this.#path, { force: true });
  }
}
