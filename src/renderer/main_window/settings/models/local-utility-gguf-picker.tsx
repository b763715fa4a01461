import { FilesystemIpcChannel } from "../../../../../shared/channels/filesystem.ts";
import { ModelInside } from "../model-files/model-inside.tsx";

/** The small model that names and sums up texts. */
export const LocalUtilityGgufPicker = () => (
  <ModelInside
    flag="local-gguf-utility-enabled"
    label="Small tasks inside Kestrune"
    hint="A small model suggests titles, summaries and labels for your entries."
    model="small tasks"
    channel={FilesystemIpcChannel.SELECT_AND_SAVE_UTILITY_MODEL}
    preference="local-gguf-utility-model-path"
    advice="Choose a small Qwen or Mistral that can chat, in the GGUF format."
    search="qwen3 gguf"
  />
);
