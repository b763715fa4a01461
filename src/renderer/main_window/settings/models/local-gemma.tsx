import { FilesystemIpcChannel } from "../../../../../shared/channels/filesystem.ts";
import { useStore } from "../../bridge/store.ts";
import { featureFlags } from "../../queries/feature-flags.ts";
import { FlagSwitch } from "../flag-switch.tsx";
import { ModelFile } from "../model-files/model-file.tsx";
import { ModelSource } from "../model-files/model-source.tsx";

const FLAG = "local-gemma-enabled";

/** A large model inside the application, for chats. */
export function LocalGemma() {
  const isOn = useStore(featureFlags)[FLAG] === true;
  return (
    <div className="flex flex-col gap-4">
      <FlagSwitch
        flag={FLAG}
        label="Chat with Gemma 4 inside Kestrune"
        hint="No other program and no internet needed. It takes as much memory as its file is large."
      />
      {isOn && (
        <ModelFile
          model="Gemma 4"
          channel={FilesystemIpcChannel.SELECT_AND_SAVE_GEMMA_MODEL}
          preference="local-gemma-model-path"
          advice={
            <>
              Choose a Gemma 4 whose name says “it”, such as “gemma-4-e4b-it.gguf”.{" "}
              <ModelSource search="gemma-4 it gguf" />
            </>
          }
        />
      )}
    </div>
  );
}
