/*
 * Finds the block that stands for a file by its uid within the current datastore, and hands it to
 * FileInPlace. Until the answer is there, a picture is drawn without an address and any other file
 * as a card.
 */
import { useQuery } from "@tanstack/react-query";
import { findFirst } from "../../queries/find-first.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { useContentScope } from "../content-scope.ts";
import { FileCard } from "./file-card.tsx";
import { FileInPlace } from "./file-in-place.tsx";
import type { MediaFile } from "./media-file.ts";
import { Picture } from "./picture.tsx";

/** A picture or another file that a note shows, and that the import has left where it lies: a block stands for it. */
export function LinkedFile({ file, uid }: { readonly file: MediaFile; readonly uid: string }) {
  const { vaultId = "", datastoreId = 0 } = useContentScope() ?? {};
  const { data: block, isPending } = useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "linked-file", datastoreId, uid],
    queryFn: async () => {
      const filters = [
        { field: "datastoreId", operator: "eq", value: datastoreId },
        { field: "sourceUid", operator: "eq", value: uid },
      ];
      // TanStack Query treats undefined as a failure, so null stands for a search that found
      // nothing.
      return (await findFirst(vaultId, "blocks", filters)) ?? null;
    },
  });
  if (isPending && file.kind === "picture") return <Picture file={file} actions={[]} />;
  // A failed query is no longer pending either, so it shows the file as missing, just as null
  // does.
  if (!block) return <FileCard file={file} isMissing={!isPending} />;
  return (
    <FileInPlace blockId={block._id} properties={propertiesOf(block.metadata)} isText={false} isInNote />
  );
}

/**
 * Metadata without an entity or properties gives an empty object, so FileInPlace can read from it
 * regardless.
 */
function propertiesOf({ entity }: Readonly<Record<string, unknown>>): Readonly<Record<string, unknown>> {
  const { properties } = (entity ?? {}) as { readonly properties?: Readonly<Record<string, unknown>> };
  return properties ?? {};
}
