import { createHash } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import Database from "better-sqlite3";

/** Files of a phone as a backup keeps them: under hashes, which its manifest explains. */
export function writeBackupFiles(folder: string, files: Readonly<Record<string, Buffer>>): void {
  mkdirSync(folder, { recursive: true });
  const manifest = new Database(join(folder, "Manifest.db"));
  manifest.exec("CREATE TABLE IF NOT EXISTS Files (fileID TEXT PRIMARY KEY, domain TEXT, relativePath TEXT)");
  for (const [relativePath, content] of Object.entries(files)) {
    const domain = relativePath.startsWith("Library/SMS/Attachments") ? "MediaDomain" : "HomeDomain";
    const fileId = createHash("sha1").update(`${domain}-${relativePath}`).digest("hex");
    const path = join(folder, fileId.slice(0, 2), fileId);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
    manifest.prepare("INSERT INTO Files VALUES (?, ?, ?)").run(fileId, domain, relativePath);
  }
  manifest.close();
}

/** Of a backup with a password, in the binary form that phones write. */
export const ENCRYPTED_MANIFEST = Buffer.concat([
  Buffer.from("bplist00\xd1\x01\x02\x5bIsEncrypted\x09", "latin1"),
  Buffer.from([
    8, 11, 23, 0, 0, 0, 0, 0, 0, 1, 1, 0, 0, 0, 0, 0, 0, 0, 3, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
    24,
  ]),
]);
