import { once } from "node:events";
import { finished } from "node:stream/promises";
import { dirnameVirtualPath } from "../../../../../../filesystem/paths/virtual-path-parts.ts";
import type { WorkerFsApi } from "../../../../../../filesystem/worker/worker-fs-api.ts";
import { ensureDirectoryExists } from "./attachment-files.ts";

/** Writes a list to a JSON file, one item at a time. */
export interface JsonStreamWriter {
  writeItem(item: unknown): Promise<void>;
  close(): Promise<void>;
}

export async function createJsonStreamWriter(
  path: string,
  fsApi: WorkerFsApi | undefined,
  pretty = false,
): Promise<JsonStreamWriter> {
  if (!fsApi) {
    throw new Error("createJsonStreamWriter: fsAPI is required for vault-scoped file operations");
  }
  const stream = await open(path, fsApi);
  const write = async (text: string) => {
    if (!stream.write(text)) await once(stream, "drain");
  };
  await write("[\n");
  let separator = "";
  return {
    async writeItem(item) {
      await write(separator + JSON.stringify(item, null, pretty ? 2 : undefined));
      separator = ",\n";
    },
    async close() {
      stream.end("\n]\n");
      await finished(stream);
    },
  };
}

async function open(path: string, fsApi: WorkerFsApi) {
  try {
    await ensureDirectoryExists(dirnameVirtualPath(path), fsApi);
    const stream = fsApi.createWriteStream(path);
    await once(stream, "open");
    return stream;
  } catch (error) {
    console.error(`Error creating JSON stream writer ${path}:`, error);
    throw error;
  }
}
