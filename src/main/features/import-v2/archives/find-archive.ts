import { closeSync, existsSync, openSync, readSync, statSync } from "node:fs";
import { dirname } from "node:path";

export interface ArchivePlace {
  readonly zipPath: string;
  /** The file or folder within it, with "/" between folders. "" for all of it. */
  readonly member: string;
}

const SIGNATURES = ["PK\x03\x04", "PK\x05\x06"];
/** Packed as well, but documents and programs of their own. */
const PACKED_DOCUMENTS =
  /\.(docx|docm|dotx|xlsx|xlsm|xlsb|xltx|pptx|pptm|ppsx|potx|od[tspg]|pages|numbers|key|epub|cbz|kmz|3mf|jar|apk|ipa|xpi)$/i;

/** Paths may lead into an archive as if it was a folder. Undefined for all others. */
export function findArchive(path: string): ArchivePlace | undefined {
  let zipPath = path;
  // What lies in an archive isn't there for anybody else.
  while (!existsSync(zipPath) && dirname(zipPath) !== zipPath) zipPath = dirname(zipPath);
  if (!isArchive(zipPath)) return undefined;
  return { zipPath, member: path.slice(zipPath.length + 1).replaceAll("\\", "/") };
}

/** By its first bytes: whatever a browser or a person has called it. */
function isArchive(path: string): boolean {
  if (PACKED_DOCUMENTS.test(path)) return false;
  try {
    // A pipe would never answer.
    return statSync(path).isFile() && SIGNATURES.includes(readSignature(path));
  } catch {
    // Whoever reads it says why that can't be done.
    return false;
  }
}

function readSignature(path: string): string {
  const head = Buffer.alloc(4);
  const file = openSync(path, "r");
  try {
    readSync(file, head);
  } finally {
    closeSync(file);
  }
  return head.toString("latin1");
}
