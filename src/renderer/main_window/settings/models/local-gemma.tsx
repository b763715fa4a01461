import { FilesystemIpcChannel } from "../../../../../shared/channels/filesystem.ts";
import { ModelInside } from "../model-files/model-inside.tsx";

/** A large model, for chats. */
export const LocalGemma = () => (
  <ModelInside
    flag="local-gemma-enabled"
    label="Chat with Gemma 4 inside Kestrune"
    hint="No other program and no internet needed. It takes as much memory as its file is large."
    model="Gemma 4"
    channel={FilesystemIpcChannel.SELECT_AND_SAVE_GEMMA_MODEL}
    preference="local-gemma-model-path"
    advice="Choose a Gemma 4 whose name says “it”, such as “gemma-4-e4b-it.gguf”."
    search="gemma-4 it gguf"
  />
);
