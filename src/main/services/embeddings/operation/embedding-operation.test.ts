/*
 * Checks two decisions without the real services: whether an import may lead to an embedding job,
 * and which local model file is taken. Plain objects and mocks replace the operation's parts.
 */
import { expect, it, vi } from "vitest";
import { EmbeddingOperation } from "./embedding-operation.ts";
import { resolveLocalEmbeddingModelPath } from "./resolve-local-embedding-model-path.ts";

const CHANGED = { blocksDeleted: 1 };

// Each row changes one thing in circumstances that would pass, except the first, which also has a
// switch under way and so fixes that the disabled flag is reported before it.
it.each([
  ["embedding-disabled", { isOn: false, isSwitching: true }],
  ["switch-in-progress", { isSwitching: true }],
  ["no-tempdb", { tempDbPath: undefined }],
  ["no-statistics", { statistics: undefined }],
  ["no-blocks-changed", { statistics: { blocksAdded: 0 } }],
  [undefined, {}],
])("lets an import through unless there is a reason: %s", async (reason, circumstances) => {
  const { isOn, isSwitching, ...event } = {
    isOn: true,
    isSwitching: false,
    vaultId: "1a",
    tempDbPath: "a.sqlite",
    statistics: CHANGED,
    ...circumstances,
  };
  const catchUp = vi.fn();
  // findModelKey gives undefined here, so with embedding off the deleted block alone is not reason
  // enough to run.
  const operation = new EmbeddingOperation({
    host: { isSwitchInProgress: () => isSwitching },
    flags: { isEnabled: () => isOn },
    choice: { find: vi.fn() },
    vectors: { deleteMissing: async () => {}, findModelKey: vi.fn() },
    jobs: { create: vi.fn(), mayEmbed: vi.fn() },
    catchUp,
  });
  await expect(operation.shouldRun(event)).resolves.toEqual(reason ? { ok: false, reason } : { ok: true });
  expect(catchUp).toHaveBeenCalledTimes(reason === "no-blocks-changed" ? 1 : 0);
});

it("takes the local model from the user's settings, else from the environment", async () => {
  const settings = (path: unknown) =>
    ({ getUserSettings: async () => ({ preferences: { "local-embedding-model-path": path } }) }) as never;
  vi.stubEnv("LOCAL_LLAMA_MODEL_PATH", " /env.gguf ");
  await expect(resolveLocalEmbeddingModelPath(settings(" /own.gguf "), "ada")).resolves.toBe("/own.gguf");
  await expect(resolveLocalEmbeddingModelPath(settings("  "), "ada")).resolves.toBe("/env.gguf");
  vi.stubEnv("LOCAL_LLAMA_MODEL_PATH", " ");
  // Without a user the path from the settings is passed over, and a blank variable counts as none.
  await expect(resolveLocalEmbeddingModelPath(settings("/own.gguf"), null)).resolves.toBeUndefined();
  vi.unstubAllEnvs();
});
