/*
 * Stops a load when the model file alone is larger than the memory of the computer.
 */
import { stat } from "node:fs/promises";
import { totalmem } from "node:os";
import type { Llama } from "node-llama-cpp";
import { formatBytes } from "../../../../../shared/format-bytes.ts";

/** The system would end the application once it runs out of memory. */
export async function refuseOversizedModel(
  modelPath: string,
  engine: Pick<Llama, "getVramState">,
): Promise<void> {
  const { size } = await stat(modelPath);
  const { total, unifiedSize } = await engine.getVramState();
  // Unified memory counts in both totals, so it comes off once: 16 GB of each, all unified, stay
  // 16.
  const available = totalmem() + total - unifiedSize;
  if (size <= available) return;
  throw new Error(
    `the model takes ${formatBytes(size)} of memory, and this computer has ${formatBytes(available)}`,
  );
}
