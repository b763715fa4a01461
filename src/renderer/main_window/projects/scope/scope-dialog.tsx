/*
 * Runs the change of a scope from the draft to the saved rules. The difference between the rules
 * and the draft is worked out on each render, and so are the widenings in it. Saving first asks
 * which conversations would be opened further. If there are none, the change is written and the
 * dialog closes; otherwise WideningDialog takes the place of the form until the user agrees or
 * goes back.
 */
import { useState } from "react";
import type { ProjectResponse } from "../../../../../shared/projects/project-record.ts";
import type { ScopeRuleResponse } from "../../../../../shared/projects/scope-rule.ts";
import { FormDialog } from "../../primitives/form-dialog.tsx";
import { useReadableDatastores } from "../../queries/datastores.ts";
import { useVault } from "../../queries/vault-context.ts";
import { changeScope, findOpenedConversations, type OpenedConversation } from "./change-scope.ts";
import { ScopeChooser } from "./scope-chooser.tsx";
import { findChange, listWidenings } from "./scope-draft.ts";
import { useScopeChoice } from "./use-scope-choice.ts";
import { WideningDialog } from "./widening-dialog.tsx";

interface ScopeDialogProps {
  readonly project: ProjectResponse;
  readonly rules: readonly ScopeRuleResponse[];
  readonly onClose: () => void;
}

/** Chooses what a project covers. Who opens more to conversations that exist is asked first. */
export function ScopeDialog({ project, rules, onClose }: ScopeDialogProps) {
  const { id: vaultId } = useVault();
  const { data: sources = [] } = useReadableDatastores();
  // Held here and not in the form, so the draft outlives the switch to WideningDialog and is still
  // there on the way back.
  const choice = useScopeChoice(rules);
  const [opened, setOpened] = useState<readonly OpenedConversation[]>([]);
  const ofProject = { vaultId, projectId: project._id };
  const change = findChange(rules, choice.wanted);
  const widenings = listWidenings(change, choice.wanted, sources);

  // Nothing is written before the conversations are known. Without widenings no question goes over
  // the bridge and the change is saved at once. If a call fails, onClose is not reached.
  const save = async () => {
    const conversations = await findOpenedConversations(ofProject, widenings, change);
    if (conversations.length > 0) return setOpened(conversations);
    await changeScope(ofProject, change);
    onClose();
  };
  if (opened.length > 0) {
    return (
      <WideningDialog
        conversations={opened}
        widenings={widenings}
        onAgree={async () => {
          // Sends the same change, this time with the consent.
          await changeScope(ofProject, change, true);
          onClose();
        }}
        onBack={() => setOpened([])}
      />
    );
  }
  // Saving needs a real difference: ticking a source and clearing it again leads back to the saved
  // rules, and the form is not ready.
  return (
    <FormDialog
      title={`What “${project.name}” covers`}
      description="Its assistant reads what you choose here and the project’s own documents, and nothing else."
      width="normal"
      submitLabel="Save"
      values={choice.wanted}
      isReady={change.added.length + change.removed.length > 0}
      failure="It stays as it was."
      onSubmit={save}
      onClose={onClose}
    >
      <ScopeChooser choice={choice} />
    </FormDialog>
  );
}
