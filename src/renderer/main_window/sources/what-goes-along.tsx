import { useQuery } from "@tanstack/react-query";
import { DatastoreIpcChannel } from "../../../../shared/channels/datastore.ts";
import type {
  PreviewDeletionRequest,
  PreviewDeletionResponse,
} from "../../../main/services/datastore/datastore-requests.ts";
import { ask } from "../bridge/ask.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { hrefTo } from "../routing/route.ts";

/** What else goes with sources, a project or a document, and what stays all the same. */
export function useDeletionPreview(deleted: Omit<PreviewDeletionRequest, "vaultId">) {
  const { id: vaultId } = useVault();
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "deletion", deleted],
    queryFn: () => ask(DatastoreIpcChannel.PREVIEW_DELETION, { vaultId, ...deleted }),
    // Whoever follows the link, deletes the old database and comes back is asked anew.
    gcTime: 0,
  });
}

interface OldDatabaseNoteProps {
  readonly preview: PreviewDeletionResponse | undefined;
  readonly it: "it" | "them";
  readonly onLeave: () => void;
}

export function OldDatabaseNote({ preview, it, onLeave }: OldDatabaseNoteProps) {
  if (!preview?.hasOldDatabase) return null;
  return (
    <p className="mt-2">
      An old database of this vault still holds {it}.{" "}
      <a
        href={hrefTo("/settings/data")}
        onClick={onLeave}
        className="text-text-link underline underline-offset-2"
      >
        Space on the disk
      </a>
    </p>
  );
}
