/*
 * Renders the dialog for whatever question sourceQuestion holds, and nothing while it holds none.
 * Setting the question opens a dialog, and closing it sets the store back to null.
 */
import { useStore } from "../bridge/store.ts";
import { DeleteDialog } from "./delete-dialog.tsx";
import { GoBackDialog } from "./history/go-back-dialog.tsx";
import { RenameSourceDialog } from "./rename-source-dialog.tsx";
import { RepairDialog } from "./repair-dialog.tsx";
import { sourceQuestion } from "./source-question.ts";

const close = () => sourceQuestion.set(null);

/** What lists of sources ask before they change one. */
export default function SourceDialogs() {
  const question = useStore(sourceQuestion);
  if (!question) return null;
  const { kind, datastores } = question;
  const [first] = datastores;
  // An empty list has nothing to ask about, so no dialog opens.
  if (!first) return null;
  // Deleting takes the whole list; the kinds below act on its first source alone.
  if (kind === "delete") return <DeleteDialog datastores={datastores} onClose={close} />;
  if (kind === "repair") return <RepairDialog datastore={first} onClose={close} />;
  if (kind === "go-back") return <GoBackDialog datastore={first} past={question.past} onClose={close} />;
  return <RenameSourceDialog datastore={first} onClose={close} />;
}
