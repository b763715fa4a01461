/*
 * Draws the folders of a document as links, each into the table of its datastore narrowed to that
 * folder. `useFolders` picks the names, from the row itself or else from the vault, and
 * `placeOfFolder` makes an address of each. A document without folders draws nothing.
 */
import { useQuery } from "@tanstack/react-query";
import { Folder } from "lucide-react";
import { findFirst } from "../queries/find-first.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { hrefTo } from "../routing/route.ts";
import type { Condition } from "./browse/table/conditions.ts";
import type { DocumentRow } from "./document/document-row.ts";

/** Where a mail, a note or a file lay in its source. Each folder leads to all that lies there. */
export function FolderLinks({ row }: { readonly row: DocumentRow }) {
  const folders = useFolders(row);
  if (folders.length === 0) return null;
  return (
    <ul
      aria-label="Folders"
      className="mt-2 flex flex-wrap items-center gap-x-3 gap-y-1 text-sm text-text-secondary"
    >
      <Folder aria-hidden className="-mr-1.5 size-3.5 text-text-tertiary" />
      {folders.map((folder) => (
        <li key={folder}>
          <a
            href={placeOfFolder(row.datastoreId, folder)}
            className="wrap-anywhere text-text-link hover:underline"
          >
            <bdi>{folder}</bdi>
          </a>
        </li>
      ))}
    </ul>
  );
}

function placeOfFolder(datastoreId: number, folder: string): string {
  const condition: Condition = { field: "folder", operator: "eq", value: folder };
  // The condition travels as a JSON list of one: "Inbox" in datastore 7 leads to `/browse/7` with
  // `where` as `[{"field":"folder","operator":"eq","value":"Inbox"}]`.
  return hrefTo(`/browse/${datastoreId}`, { view: "table", where: JSON.stringify([condition]) });
}

/** What doesn't tell them itself may lie in one that is part of the vault. */
function useFolders({ id, folders, isInside }: DocumentRow): readonly string[] {
  const { id: database } = useVault();
  const { data } = useQuery({
    queryKey: [QueryFamily.CONTENT, database, "folders", id],
    // A block that isn't found gives an empty list, because a query function must not resolve to
    // undefined.
    queryFn: async () =>
      (await findFirst(database, "blocks", [{ field: "_id", operator: "eq", value: id }]))?.folders ?? [],
    enabled: folders.length === 0 && isInside,
  });
  // Until an answer is there, the row's own list stands in.
  return data ?? folders;
}
