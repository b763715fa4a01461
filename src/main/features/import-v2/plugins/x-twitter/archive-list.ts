import type { PluginContext } from "../../framework/plugin-context.ts";
import { UnusableExportError } from "../../shared/unusable-export-error.ts";
import { readJsonList } from "../ai-conversations/read-json-list.ts";

const CHUNK_BYTES = 1024 * 1024;
const LIST_START = 0x5b;

type Context = Pick<PluginContext, "fsApi" | "cancellationToken">;

/** What a data file holds, piece by piece: all of it may not fit into memory. */
export async function* readArchiveFile(
  path: string,
  { fsApi, cancellationToken }: Context,
  itemName = "entry",
): AsyncGenerator<unknown> {
  const chunks = fsApi.createReadStream(path, { highWaterMark: CHUNK_BYTES });
  for await (const item of readJsonList(skipAssignment(chunks), "X", itemName)) {
    cancellationToken.throwIfCancelled();
    yield item;
  }
}

/** The files are scripts that assign their list to a variable. */
async function* skipAssignment(chunks: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
  let hasBegun = false;
  for await (const chunk of chunks) {
    const start = hasBegun ? 0 : chunk.indexOf(LIST_START);
    if (start === -1) continue;
    hasBegun = true;
    yield chunk.subarray(start);
  }
  if (!hasBegun) throw new UnusableExportError("Invalid Twitter export format: Missing JSON array");
}

/** The data files of a list, "tweets.js", each with those in which it goes on: "tweets-part1.js" and so on. */
export async function findParts(
  dataFolder: string,
  fileNames: readonly string[],
  { fsApi }: Context,
): Promise<string[]> {
  return selectParts(await fsApi.readdir(dataFolder), fileNames).map((name) => fsApi.join(dataFolder, name));
}

export const selectParts = (names: readonly string[], fileNames: readonly string[]): string[] =>
  fileNames.flatMap((fileName) =>
    names
      .filter((name) => !Number.isNaN(numberOfPart(name, fileName)))
      .sort((one, other) => numberOfPart(one, fileName) - numberOfPart(other, fileName)),
  );

/** Counts from 0. No number for a file of another list. */
function numberOfPart(name: string, fileName: string): number {
  if (name === fileName) return 0;
  const [, base, number] = /^(.+)-part(\d+)\.js$/.exec(name) ?? [];
  return `${base}.js` === fileName ? Number(number) : Number.NaN;
}
