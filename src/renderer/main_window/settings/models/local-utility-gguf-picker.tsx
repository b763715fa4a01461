import { FilesystemIpcChannel } from "../../../../../shared/channels/filesystem.ts";
import { ModelInside } from "../model-files/model-inside.tsx";

export const SMALL_TASKS_FLAG = "local-gguf-utility-enabled";
/** Links that name it lead to the choice of the file. */
export const SMALL_TASKS_FIELD = "small-tasks";

/** The small model that names and sums up texts. */
export const LocalUtilityGgufPicker = () => (
  <ModelInside
    flag={SMALL_TASKS_FLAG}
    label="Small tasks inside Kestrune"
    hint="A small model suggests titles, summaries and labels for your entries."
    model="small tasks"
    channel={FilesystemIpcChannel.SELECT_AND_SAVE_UTILITY_MODEL}
    preference="local-gguf-utility-model-path"
    advice="Choose a small Qwen or Mistral that can chat, in the GGUF format."
    search="qwen3 gguf"
    field={SMALL_TASKS_FIELD}
  />
);
