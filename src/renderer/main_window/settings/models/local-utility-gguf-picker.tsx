import { FilesystemIpcChannel } from "../../../../../shared/channels/filesystem.ts";
import { useStore } from "../../bridge/store.ts";
import { featureFlags } from "../../queries/feature-flags.ts";
import { FlagSwitch } from "../flag-switch.tsx";
import { ModelFile } from "../model-files/model-file.tsx";
import { ModelSource } from "../model-files/model-source.tsx";

const FLAG = "local-gguf-utility-enabled";

/** The small model inside the application, which names and sums up texts. */
export function LocalUtilityGgufPicker() {
  const isOn = useStore(featureFlags)[FLAG] === true;
  return (
    <div className="flex flex-col gap-4">
      <FlagSwitch
        flag={FLAG}
        label="Small tasks inside Kestrune"
        hint="A small model suggests titles, summaries and labels for your entries."
      />
      {isOn && (
        <ModelFile
          model="small tasks"
          channel={FilesystemIpcChannel.SELECT_AND_SAVE_UTILITY_MODEL}
          preference="local-gguf-utility-model-path"
          advice={
            <>
              Choose a small Qwen or Mistral that can chat, in the GGUF format.{" "}
              <ModelSource search="qwen3 gguf" />
            </>
          }
        />
      )}
    </div>
  );
}
