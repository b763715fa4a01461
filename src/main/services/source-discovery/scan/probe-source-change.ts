import { streamingFileHash } from "../../../features/import-v2/shared/streaming-file-hash.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import type { KnownFile } from "../store/discovery-rows.ts";
import type { ScanGrantReader } from "./scan-grant-reader.ts";

export interface SourceProbeResult {
  readonly status: "unchanged" | "changed" | "missing" | "unreadable";
  readonly size: number;
  readonly mtimeMs: number;
  /** None for a file that no importer reads. */
  readonly sha256?: string;
  readonly headBytes?: Uint8Array;
}

const HEAD_BYTES = 8192;

/**
 * Finds out whether a file's content is still the one that is known. One that has to be read is read to its end only if
 * its first bytes are wanted.
 */
export async function probeSourceChange(
  path: string,
  reader: ScanGrantReader,
  prior: KnownFile | undefined,
  isWanted: (headBytes: Uint8Array) => boolean = () => true,
): Promise<SourceProbeResult> {
  let found = { size: 0, mtimeMs: 0 };
  try {
    const { size, mtimeMs } = reader.stat(path);
    found = { size, mtimeMs: Math.floor(mtimeMs) };
    if (prior?.size === found.size && prior.mtimeMs === found.mtimeMs) {
      return { status: "unchanged", ...found, sha256: prior.sha256 };
    }
    let isRefused = false;
    const { sha256, headBuffer, sizeBytes } = await streamingFileHash(path, {
      async *createReadStream() {
        let isBegun = false;
        for await (const chunk of reader.createReadStream(path)) {
          isRefused = !isBegun && !isWanted(chunk.subarray(0, HEAD_BYTES));
          if (isRefused) return;
          isBegun = true;
          yield chunk;
        }
      },
    });
    if (isRefused) return { status: "changed", ...found };
    return { status: "changed", size: sizeBytes, mtimeMs: found.mtimeMs, sha256, headBytes: headBuffer };
  } catch (error) {
    return { status: hasErrorCode(error, "ENOENT", "ENOTDIR") ? "missing" : "unreadable", ...found };
  }
}
