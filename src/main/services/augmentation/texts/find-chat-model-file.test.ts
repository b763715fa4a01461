/*
 * Writes two tiny model files and checks that a path is returned only if the feature is on and the
 * model in the file can do the work.
 */
import { join } from "node:path";
import { expect, it } from "vitest";
import { writeChatModel } from "../../../../../tests/support/tiny-models/write-chat-model.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { findChatModelFile } from "./find-chat-model-file.ts";

it("offers the file that answers in conversations only where it can write texts, too", async () => {
  const folder = tempFolder();
  const find = (path: string, isOn = true) => {
    const settings = {
      featureFlags: { "local-gemma-enabled": isOn },
      preferences: { "local-gemma-model-path": path },
    };
    return findChatModelFile(() => ({ getUserSettings: async () => settings as never }), "user-1");
  };
  const able = join(folder, "able.gguf");
  // Both files exist and answer in conversations, so only the model family written into them can
  // explain the different results.
  const unable = join(folder, "gemma-4-e2b-it.gguf");
  writeChatModel(able, { family: "qwen3", replies: [{ text: "Yes." }] });
  writeChatModel(unable, { family: "gemma4", replies: [{ text: "Yes." }] });
  expect(await find(able)).toBe(able);
  // The same able file as above: the switch alone withholds it.
  expect(await find(able, false)).toBeUndefined();
  expect(await find(unable)).toBeUndefined();
});
