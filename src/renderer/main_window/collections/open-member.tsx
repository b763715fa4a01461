/*
 * Shows one entry of a collection by looking up its block and handing the document that holds it
 * to DocumentView. The lookup has three outcomes that must stay apart: undefined means there is
 * nothing to show yet, null means the entry is gone, and an object is the entry.
 */
import { FileX } from "lucide-react";
import { EmptyState } from "../primitives/empty-state.tsx";
import { Problem } from "../problems/problem.tsx";
import { DocumentView } from "../reading/document/document-view.tsx";
import { useListInstead } from "../routing/places.ts";
import { useMembers } from "./members.ts";

/** The text of an entry, at the part that the collection holds. */
export function OpenMember({ blockId }: { blockId: number }) {
  const { members, error } = useMembers([blockId]);
  const member = members.get(blockId);
  // Stands above the early returns because React needs the same hooks in each render.
  useListInstead(member === null);
  if (error) {
    return (
      <div className="mx-auto max-w-xl px-6 py-16">
        <Problem what="This entry could not be read." error={error} />
      </div>
    );
  }
  if (member === null) {
    return (
      <EmptyState icon={FileX} title="This is no longer here">
        It has been deleted, or its source no longer holds it.
      </EmptyState>
    );
  }
  if (!member) return null;
  // A title is the document itself, so no place within it is passed on.
  const { _id, datastoreId, document, isTitle } = member;
  return (
    <DocumentView datastoreId={datastoreId} rootId={document._id} at={isTitle ? undefined : _id} takesFocus />
  );
}
