import type { PluginContext } from "../../../framework/plugin-context.ts";

export interface BoundedTextRead {
  readonly text: string;
  /** At most the budget. */
  readonly bytesRead: number;
  /** The file is longer. */
  readonly truncated: boolean;
}

/** No person writes longer instructions. */
export const DEFAULT_LOCAL_AI_ARTIFACT_TEXT_LIMIT_BYTES = 4 * 1024 * 1024;

/** The beginning of a text file, or all of it when it is no longer than the budget. */
export async function readBoundedTextFile(
  { fsApi }: { readonly fsApi: Pick<PluginContext["fsApi"], "createReadStream"> },
  path: string,
  budget = DEFAULT_LOCAL_AI_ARTIFACT_TEXT_LIMIT_BYTES,
): Promise<BoundedTextRead> {
  const decoder = new TextDecoder();
  let text = "";
  let bytesRead = 0;
  let truncated = false;
  for await (const chunk of fsApi.createReadStream(path)) {
    const bytes: Uint8Array = typeof chunk === "string" ? Buffer.from(chunk) : chunk;
    const kept = bytes.subarray(0, budget - bytesRead);
    text += decoder.decode(kept, { stream: true });
    bytesRead += kept.length;
    truncated = kept.length < bytes.length;
    if (truncated) break;
  }
  return { text: text + decoder.decode(), bytesRead, truncated };
}
