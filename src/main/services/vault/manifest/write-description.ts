import { readdir, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import {
  replaceThroughTemporary,
  temporaryTimeOf,
} from "../../../filesystem/atomic/replace-through-temporary.ts";
import { messageOf } from "../../../libs/message-of.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.services.vault.manifest");

/** Replaces a file that describes a vault's folder. Only its owner can read it, on drives that know rights of files. */
export async function writeDescription(path: string, description: object): Promise<void> {
  const text = `${JSON.stringify(description, null, 2)}\n`;
  // The option `mode` would also set them anew, which fails on all other drives.
  await replaceThroughTemporary(path, {
    create: (temporary) => writeFile(temporary, text, { flag: "wx", mode: 0o600 }),
  });
  await deleteFormerDrafts(path).catch((error: unknown) =>
    logger.warn("Drafts of a vault's description stay until the next one", { error: messageOf(error) }),
  );
}

/** An application that ends before it has replaced the file leaves names of sources behind that may be deleted by now. */
async function deleteFormerDrafts(path: string): Promise<void> {
  const startedAt = Date.now() - process.uptime() * 1000;
  const folder = dirname(path);
  const left = (await readdir(folder)).filter((name) => temporaryTimeOf(basename(path), name) < startedAt);
  for (const name of left) await rm(join(folder, name), { force: true });
}
