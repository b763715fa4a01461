/*
 * Watches the shared question about collections and shows the one dialog that fits its kind, or
 * nothing while there is no question. Each dialog gets the same close, which sets the question
 * back to null and so takes the dialog away. The dialogs call the requests for creating, changing
 * and deleting and leave failures to the dialog's own failure text. The kinds are checked in an
 * order that narrows the type: those without a single collection come first, and what is left at
 * the end is the deletion of one.
 */
import { useStore } from "../bridge/store.ts";
import { countOf } from "../formats/numbers.ts";
import { notify } from "../notifications/notify.ts";
import { ConfirmDialog } from "../primitives/confirm-dialog.tsx";
import { useVault } from "../queries/vault-context.ts";
import { goTo, parseRoute } from "../routing/route.ts";
import { changeCollection, createCollection, deleteCollection } from "./change-collection.ts";
import { collectionQuestion } from "./collection-question.ts";
import { DescriptionDialog } from "./description-dialog.tsx";
import { FillDialog } from "./fill-dialog.tsx";
import { ProjectsDialog } from "./projects-dialog.tsx";

const close = () => collectionQuestion.set(null);

/** The dialog for what is asked about collections. */
export default function CollectionDialogs() {
  const { id: vaultId } = useVault();
  const question = useStore(collectionQuestion);
  // The hooks above run whether or not there is a question, since their order must be the same at
  // each render.
  if (!question) return null;
  if (question.kind === "fill") return <FillDialog entries={question.entries} onClose={close} />;
  if (question.kind === "create") {
    return (
      <DescriptionDialog
        title="New collection"
        submitLabel="Create"
        failure="The collection could not be created."
        onSave={async (details) => goTo(`/collections/${(await createCollection(vaultId, details))._id}`)}
        onClose={close}
      />
    );
  }
  // The count is put into words once, so title, button and notice agree.
  if (question.kind === "delete-several") {
    const { collections } = question;
    const what = countOf(collections.length, "collection");
    return (
      <ConfirmDialog
        title={`Delete ${what}?`}
        consequence="Only the lists go, which can’t be undone. Their entries stay in your vault."
        confirmLabel={`Delete ${what}`}
        failure="Not all collections could be deleted."
        onConfirm={async () => {
          // One after the other: the first failure ends the loop, so the collections before it are
          // deleted, those after it are untouched, and the notice of success is left out.
          for (const collection of collections) await deleteCollection(vaultId, collection);
          notify("success", `Deleted ${what}`);
        }}
        onClose={close}
      />
    );
  }
  // The kinds that are left all carry exactly one collection, so it can be taken out here for all
  // of them.
  const { collection } = question;
  if (question.kind === "link") return <ProjectsDialog collection={collection} onClose={close} />;
  if (question.kind === "describe") {
    // Only what differs from the collection is sent, because changeCollection leaves alone what
    // isn't named. If just the name was edited, the intent spreads as false, which adds no key.
    return (
      <DescriptionDialog
        title={`“${collection.name}”`}
        details={collection}
        submitLabel="Save"
        failure="The collection could not be changed."
        onSave={({ name, intent }) =>
          changeCollection(vaultId, collection, {
            ...(name !== collection.name && { name }),
            ...(intent !== collection.intent && { intent }),
          })
        }
        onClose={close}
      />
    );
  }
  // Deletes first and leaves the page second, so a failed deletion keeps the user where they are
  // with the dialog's failure text.
  const remove = async () => {
    await deleteCollection(vaultId, collection);
    // Read after the deletion, so what counts is where the user is by then.
    const [part, id] = parseRoute(window.location.hash).parts;
    // Only someone looking at this very collection is moved: at /collections/7 the part "7"
    // becomes the number 7 and is compared with the id. Replacing the history entry keeps the way
    // back from leading to a collection that is gone.
    if (part === "collections" && Number(id) === collection._id) goTo("/collections", {}, { replace: true });
    notify("success", `Deleted “${collection.name}”`);
  };
  return (
    <ConfirmDialog
      title={`Delete “${collection.name}”?`}
      consequence={
        collection.itemCount > 0
          ? `Only the list goes, which can’t be undone. Its ${countOf(collection.itemCount, "entry", "entries")} stay in your vault.`
          : "It is empty. This can’t be undone."
      }
      confirmLabel="Delete collection"
      failure="The collection could not be deleted."
      onConfirm={remove}
      onClose={close}
    />
  );
}
