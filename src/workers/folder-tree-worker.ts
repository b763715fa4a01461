import { move } from "piscina";
import { createBridgeCodec } from "../../shared/bridge-codec.ts";
import type { PathValidation } from "../../shared/channels/filesystem.ts";
import { readFolderTree } from "../main/libs/read-folder-tree.ts";

const { encode } = createBridgeCodec();

export interface FolderTreeTask {
  readonly path: string;
  readonly mostEntries?: number | undefined;
}

/** Answers the `PathValidation` of a folder, with everything below it, as a message to a window. */
export default function folderTreeWorker({ path, mostEntries }: FolderTreeTask) {
  const metadata = readFolderTree(path, mostEntries);
  const validation: PathValidation = { validPath: true, fullPath: path, metadata };
  return move(new TextEncoder().encode(encode(validation)));
}
