import { createBridgeCodec } from "../../shared/bridge-codec.ts";
import { readFolderTree } from "../main/libs/read-folder-tree.ts";

const { encode } = createBridgeCodec();

/** Describes a folder with everything below it, in the form in which messages to a window travel. */
export default function folderTreeWorker(path: string): string {
  return encode(readFolderTree(path));
}
