import { DeleteDialog } from "./delete-dialog.tsx";
import { GoBackDialog } from "./history/go-back-dialog.tsx";
import { RenameSourceDialog } from "./rename-source-dialog.tsx";
import { RepairDialog } from "./repair-dialog.tsx";
import type { SourceQuestion } from "./source-question.ts";

interface SourceDialogsProps {
  readonly question: SourceQuestion;
  readonly onClose: () => void;
}

/** What lists of sources ask before they change one. */
export default function SourceDialogs({ question, onClose }: SourceDialogsProps) {
  const { kind, datastores } = question;
  const [first] = datastores;
  if (!first) return null;
  if (kind === "delete") return <DeleteDialog datastores={datastores} onClose={onClose} />;
  if (kind === "repair") return <RepairDialog datastore={first} onClose={onClose} />;
  if (kind === "go-back") return <GoBackDialog datastore={first} past={question.past} onClose={onClose} />;
  return <RenameSourceDialog datastore={first} onClose={onClose} />;
}
