import { createHash, randomUUID } from "node:crypto";
import { createWriteStream, mkdirSync } from "node:fs";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import type { PdfFileDescriptor } from "./pdf-file-descriptor.ts";

export interface PdfStagedSource {
  readonly stagedPath: string;
  readonly sha256: string;
  readonly sizeBytes: number;
}

export class PdfFileSizeLimitError extends Error {
  override readonly name = "PdfFileSizeLimitError";

  constructor(sizeBytes: number, limitBytes: number) {
    super(`The file is too large to be read: ${sizeBytes} of at most ${limitBytes} bytes`);
  }
}

/** Copies a document, so that what is stored is what was read, whatever happens to the file meanwhile. */
export async function stagePdfSource(
  { absolutePath, importFileIndex }: PdfFileDescriptor,
  maxFileSizeBytes: number,
  { fsApi }: Pick<PluginContext, "fsApi">,
): Promise<PdfStagedSource> {
  const folder = fsApi.toPhysicalPath(fsApi.join(fsApi.getTempDir(), "pdf-staging"));
  mkdirSync(folder, { recursive: true });
  const stagedPath = join(folder, `${importFileIndex}-${randomUUID()}.pdf`);
  const hash = createHash("sha256");
  let sizeBytes = 0;
  await pipeline(
    fsApi.createReadStream(absolutePath),
    async function* (chunks: AsyncIterable<Buffer>) {
      for await (const chunk of chunks) {
        sizeBytes += chunk.length;
        if (sizeBytes > maxFileSizeBytes) throw new PdfFileSizeLimitError(sizeBytes, maxFileSizeBytes);
        hash.update(chunk);
        yield chunk;
      }
    },
    createWriteStream(stagedPath),
  );
  return { stagedPath, sha256: hash.digest("hex"), sizeBytes };
}
