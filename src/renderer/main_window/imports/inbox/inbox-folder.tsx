/*
 * Shows where the inbox folder is and lets a person open it, choose another or go back to the
 * vault's own. Nothing is kept here: a choice goes up through `onChange` as a patch, and the path
 * to show comes down with the props. Opening is offered twice, as a button and as a command, and
 * both run the same function.
 */
import { FolderOpen } from "lucide-react";
import type { InboxConfigPatch } from "../../../../../shared/inbox/inbox-config.ts";
import type { InboxStatus } from "../../../../../shared/inbox/inbox-status.ts";
import { notify } from "../../notifications/notify.ts";
import { useCommands } from "../../palette/commands.ts";
import { Button } from "../../primitives/button.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { chooseFolder, openFolder } from "../../vaults/folders.ts";

interface InboxFolderProps
  extends Pick<InboxStatus, "folderPath" | "hasOwnFolder" | "problem" | "isUnreported"> {
  /**
   * A patch with a path takes that folder, and one with `folderPath: null` returns to the vault's
   * own.
   */
  readonly onChange: (change: InboxConfigPatch) => void;
}

/** Where the inbox is, and the way to another place. */
export function InboxFolder({ folderPath, hasOwnFolder, problem, isUnreported, onChange }: InboxFolderProps) {
  const open = () => void openFolder(folderPath ?? "");
  const choose = async () => {
    try {
      const chosen = await chooseFolder();
      // Ending the choice without a folder leaves everything as it is. What `onChange` starts
      // isn't awaited, so a later failure of it doesn't reach this `catch`.
      if (chosen) onChange({ folderPath: chosen });
    } catch (error) {
      notify("error", explainBriefly(error));
    }
  };
  useCommands([
    { id: "open-inbox", title: "Open the inbox folder", group: "Actions", icon: FolderOpen, run: open },
  ]);
  return (
    <div className="mt-4">
      <p className="break-all text-text-secondary" title={folderPath ?? ""}>
        {hasOwnFolder ? "The folder “Inbox” of this vault" : folderPath}
      </p>
      {problem && (
        <p role="alert" className="mt-1 text-error-foreground">
          This folder can’t be followed. {explainBriefly(new Error(problem))}
        </p>
      )}
      {!problem && isUnreported && (
        <p className="mt-1">Your system doesn’t report new files here. Kestrune looks every 5 minutes.</p>
      )}
      <div className="mt-2 flex flex-wrap gap-2">
        <Button size="small" icon={FolderOpen} onClick={open}>
          Open folder
        </Button>
        <Button size="small" onClick={choose}>
          Choose another folder
        </Button>
        {!hasOwnFolder && (
          <Button kind="quiet" size="small" onClick={() => onChange({ folderPath: null })}>
            Use the vault’s own folder
          </Button>
        )}
      </div>
    </div>
  );
}
