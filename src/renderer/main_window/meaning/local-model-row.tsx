/*
 * Offers a model file on this computer as the reader of the entries, and leads through choosing,
 * testing and taking it. The row mounts the dialog only while it is open, so each opening starts
 * with fresh state. On submit, the dialog has a file chosen or keeps the last one, then has it
 * tested and switched on by takeLocalModel. Only after that does it notify and close.
 */
import { useState } from "react";
import type { EmbeddingCoverage } from "../../../main/services/embeddings/embedding-channel-config.ts";
import { notify } from "../notifications/notify.ts";
import { Button } from "../primitives/button.tsx";
import { FormDialog } from "../primitives/form-dialog.tsx";
import { useIsShown } from "../primitives/use-is-shown.ts";
import { useAccount } from "../queries/account.ts";
import { SettingRow } from "../settings/setting-list.tsx";
import { chooseModelFile, takeLocalModel } from "./choose-model.ts";
import { Consequence } from "./consequence.tsx";
import { ModelRow } from "./model-row.tsx";

export function LocalModelRow({ coverage }: { coverage: EmbeddingCoverage }) {
  const [isChoosing, setChoosing] = useState(false);
  const { model, localModelPath } = coverage;
  return (
    <>
      <ModelRow
        provider="local-llama"
        coverage={coverage}
        label="A model on this computer"
        hint={
          model?.provider === "local-llama"
            ? `${model.name} reads your entries. Nothing leaves this computer.`
            : "Nothing leaves this computer, and it costs nothing. You need a model file, and the first reading takes a while."
        }
        changeLabel="Change model"
        onChoose={() => setChoosing(true)}
      />
      {isChoosing && (
        <LocalModelDialog
          path={localModelPath}
          isInUse={model?.provider === "local-llama"}
          onClose={() => setChoosing(false)}
        />
      )}
    </>
  );
}

interface LocalModelDialogProps {
  /** Of the file that was chosen last. */
  readonly path: string | null;
  readonly isInUse: boolean;
  readonly onClose: () => void;
}

/**
 * The prop isInUse stays in the rest object, so that its name is free for the value that is held
 * from the first render.
 */
function LocalModelDialog({ path, onClose, ...dialog }: LocalModelDialogProps) {
  const { id: userId } = useAccount().user;
  // While the model is tried, it counts as the one in use.
  const [isInUse] = useState(dialog.isInUse);
  // With the model in use, or with no earlier file, there is nothing to offer but the file picker.
  // Otherwise the last file is proposed, and “Another file” switches over.
  const [wantsOther, setWantsOther] = useState(isInUse || path === null);
  const isShown = useIsShown();
  const use = async () => {
    // Has to come before the model is taken: takeLocalModel is not told the path.
    const chosen = wantsOther ? await chooseModelFile(userId) : path;
    // Ends quietly when no file was chosen, or when the dialog was gone by the end of the test.
    // The function reads the ref only when it is called, so it sees the state after the test.
    // Errors are not caught here and go on to the form.
    if (!chosen || !(await takeLocalModel(userId, () => isShown.current))) return;
    notify("success", `${nameOf(chosen)} reads your entries from now on.`);
    onClose();
  };
  return (
    <FormDialog
      title={
        isInUse ? "Let another model read your entries?" : "Let a model on this computer read your entries?"
      }
      description={
        <>
          <p>
            You need a file in the GGUF format with a model for embeddings. Many are free to download, and a
            few hundred megabytes are enough. One that was made for several languages finds more.
          </p>
          <Consequence />
        </>
      }
      submitLabel={wantsOther ? "Choose file" : "Test and use"}
      values={wantsOther}
      failure={isInUse ? "The model was not changed." : "The model is not in use yet."}
      onSubmit={use}
      onClose={onClose}
    >
      {path && !wantsOther && (
        <SettingRow label={nameOf(path)} hint={path}>
          <Button onClick={() => setWantsOther(true)}>Another file</Button>
        </SettingRow>
      )}
    </FormDialog>
  );
}

/**
 * Splits at both kinds of slash: “C:\models\a.gguf” and “/models/a.gguf” both give “a.gguf”.
 */
const nameOf = (path: string): string => path.split(/[\\/]/).at(-1) ?? path;
