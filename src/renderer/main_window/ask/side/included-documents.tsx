/*
 * Lets the user tick the documents of a project that go with each question. The ticks are kept in
 * local state, which starts from the thread's metadata, and each change is saved to the
 * conversation at once. That start is read only when the component mounts, so whoever renders it
 * must give it a new key for another thread.
 */
import { useState } from "react";
import type { AgentThreadSummary } from "../../../../../shared/agent/agent-threads.ts";
import { readOutsideModel } from "../../models/model-id.ts";
import { notify } from "../../notifications/notify.ts";
import { CheckboxField } from "../../primitives/checkbox.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { useDocuments } from "../../projects/documents/use-documents.ts";
import { useVault } from "../../queries/vault-context.ts";
import { changeConversation } from "../conversations/change-conversation.ts";
import { SideSection } from "./side-section.tsx";

interface IncludedDocumentsProps {
  readonly thread: AgentThreadSummary;
  readonly projectId: number;
}

/** The project's documents that the assistant is given with each question, whatever that is about. */
export function IncludedDocuments({ thread, projectId }: IncludedDocumentsProps) {
  const { id: vaultId } = useVault();
  const { data: documents = [] } = useDocuments({ vaultId, projectId });
  const { includedDocumentViewIds: stored } = thread.metadata;
  // Metadata can hold anything here. What isn't an array counts as no choice, as includes and
  // filter are called on it below.
  const [included, setIncluded] = useState<readonly unknown[]>(Array.isArray(stored) ? stored : []);
  // Assistants of other makers look for themselves.
  if (documents.length === 0 || readOutsideModel(thread.model)) return null;
  // Takes the whole new list and not just the change: from 3 and 5, ticking 8 saves 3, 5 and 8,
  // and unticking 3 saves 5 alone.
  const include = async (next: readonly unknown[]) => {
    // Comes before the save, so that the box changes without waiting for it.
    setIncluded(next);
    try {
      await changeConversation({ threadId: thread.id, metadata: { includedDocumentViewIds: next } });
    } catch (error) {
      // This is still the list from the render in which the box was clicked, so the tick goes back
      // to how it was.
      setIncluded(included);
      notify("error", `The choice could not be saved. ${explainBriefly(error)}`);
    }
  };
  return (
    <SideSection title="Read with every question">
      <div className="flex flex-col gap-1.5 pt-0.5">
        {documents.map(({ id, name }) => (
          <CheckboxField
            key={id}
            label={name}
            checked={included.includes(id)}
            onChange={(isOn) =>
              void include(isOn ? [...included, id] : included.filter((other) => other !== id))
            }
          />
        ))}
      </div>
    </SideSection>
  );
}
