import { isRecord, type PlainRecord } from "../../../../../../../shared/values.ts";
import type { SplitToolResult } from "./split-tool-result-meta.ts";

const NUMBERED = /^S(\d+)$/;
// Texts from the vault have neither an element of their own, since theirs are escaped, nor a line that isn't indented.
const NUMBERED_IN_TEXT =
  /(?<=<source id=")S\d+(?=")|^S\d+(?=: blockId \d)|(?<=^\[Only a part .+ for )S\d+(?=\.\]$)/gm;

/**
 * Every search counts its sources from 1. Here they go on counting through a run, and from what the conversation has shown
 * before, so that each citation has one source.
 */
export class SourceNumbers {
  #count: number;

  constructor(lastNumber = 0) {
    this.#count = lastNumber;
  }

  continueIn(result: SplitToolResult): SplitToolResult {
    const { modelVisible, privateMeta } = result;
    if (!isRecord(modelVisible) || !privateMeta || !isRecord(privateMeta.citationMap)) return result;
    const before = this.#count;
    const sources = Object.entries(privateMeta.citationMap);
    this.#count += sources.filter(([handle]) => NUMBERED.test(handle)).length;
    if (before === 0 || this.#count === before) return result;

    const rename = (handle: string) =>
      handle.replace(NUMBERED, (_handle, number: string) => `S${Number(number) + before}`);
    const citationMap = Object.fromEntries(
      sources.map(([handle, source]) => [
        rename(handle),
        isRecord(source) ? { ...source, sourceHandle: rename(handle) } : source,
      ]),
    );
    const renamed = renameSources(modelVisible, rename);
    return { ...result, modelVisible: renamed, privateMeta: { ...privateMeta, citationMap } };
  }
}

function renameSources(visible: PlainRecord, rename: (handle: string) => string): PlainRecord {
  const { text, structuredContent } = visible;
  const { results, rest } = isRecord(structuredContent) ? structuredContent : {};
  return {
    ...visible,
    ...(typeof text === "string" && { text: text.replace(NUMBERED_IN_TEXT, rename) }),
    ...(isRecord(structuredContent) &&
      Array.isArray(results) && {
        structuredContent: {
          ...structuredContent,
          results: results.map((row) => renameRow(row, rename)),
          // How to read on in one of them.
          ...(typeof rest === "string" && { rest: rest.replace(NUMBERED_IN_TEXT, rename) }),
        },
      }),
  };
}

function renameRow(row: unknown, rename: (handle: string) => string): unknown {
  return isRecord(row) && typeof row.handle === "string" ? { ...row, handle: rename(row.handle) } : row;
}
