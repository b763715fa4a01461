import { stat } from "node:fs/promises";
import { totalmem } from "node:os";
import type { Llama } from "node-llama-cpp";

const GIB = 1024 ** 3;

/** The system would end the application once it runs out of memory. */
export async function refuseOversizedModel(
  modelPath: string,
  engine: Pick<Llama, "getVramState">,
): Promise<void> {
  const { size } = await stat(modelPath);
  const { total, unifiedSize } = await engine.getVramState();
  const available = totalmem() + total - unifiedSize;
  if (size <= available) return;
  const [needed, present] = [size, available].map((bytes) => `${(bytes / GIB).toFixed(1)} GiB`);
  throw new Error(`the model takes ${needed} of memory, and this computer has ${present}`);
}
