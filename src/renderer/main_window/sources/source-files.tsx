import { keepPreviousData, useInfiniteQuery, useMutation } from "@tanstack/react-query";
import { type MouseEvent, useState } from "react";
import { DataGridIpcChannel } from "../../../../shared/channels/data-grid.ts";
import { DatastoreIpcChannel } from "../../../../shared/channels/datastore.ts";
import type {
  DataGridQueryRequest,
  DataGridQueryResponse,
} from "../../../../shared/data-grid/data-grid-requests.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type { UiResource } from "../../../../shared/data-grid/ui-resource.ts";
import type { ResolveResourceResponse } from "../../../main/services/datastore/inspection/event-package-records.ts";
import type { ShellTarget } from "../../../main/services/shell/shell-target.ts";
import { ask } from "../bridge/ask.ts";
import type { AnyFile } from "../content/media/any-file.ts";
import { openInProgram } from "../content/media/file-deeds.ts";
import { menuOf } from "../deeds/menu-of.ts";
import { formatBytes, formatCount } from "../formats/numbers.ts";
import { notify } from "../notifications/notify.ts";
import { Button } from "../primitives/button.tsx";
import { RightClickMenu } from "../primitives/menu.tsx";
import { RowMenuButton } from "../primitives/row-menu-button.tsx";
import { SearchField } from "../primitives/search-field.tsx";
import { Section } from "../primitives/section.tsx";
import { Skeleton } from "../primitives/skeleton.tsx";
import { explainProblem } from "../problems/explain-problem.ts";
import { Problem } from "../problems/problem.tsx";
import { findFirst } from "../queries/find-first.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { placeOfBlock } from "../reading/place-of-block.ts";
import { FilePreview } from "./file-preview.tsx";
import { useRovingFocus } from "./roving-focus.ts";

const PAGE_SIZE = 60;
/** With fewer, a glance finds what one looks for. */
const FILTERED_FROM = 24;

/** The pictures and other files that came with the source. */
export function SourceFiles({ datastore }: { datastore: UiDatastore }) {
  const [text, setText] = useState("");
  const files = useFiles(datastore, text.trim());
  const pages = files.data?.pages ?? [];
  const total = pages[0]?.totalCount ?? 0;
  const isFiltered = text.trim() !== "";
  if (files.isError) {
    return (
      <Section title="Files">
        <Problem what="The files could not be listed." error={files.error} onRetry={files.refetch} />
      </Section>
    );
  }
  if (files.isPending) {
    return (
      <Section title="Files">
        <Skeleton className="h-32" />
      </Section>
    );
  }
  if (total === 0 && !isFiltered) return null;
  const shown = pages.flatMap(({ data }) => data);
  return (
    <Section
      title="Files"
      note={formatCount(total)}
      actions={
        (total >= FILTERED_FROM || isFiltered) && (
          <SearchField
            label="Filter files"
            placeholder="Filter"
            value={text}
            onChange={setText}
            className="w-44"
          />
        )
      }
    >
      {total === 0 ? (
        <p role="status" className="text-text-tertiary">
          No file is called that.
        </p>
      ) : (
        <Files files={shown} datastore={datastore} />
      )}
      {files.hasNextPage && (
        <Button className="mt-3" busy={files.isFetchingNextPage} onClick={() => files.fetchNextPage()}>
          Show {formatCount(Math.min(PAGE_SIZE, total - shown.length))} more
        </Button>
      )}
    </Section>
  );
}

function useFiles({ guid }: UiDatastore, text: string) {
  const { id: database } = useVault();
  return useInfiniteQuery({
    queryKey: [QueryFamily.CONTENT, database, "files", guid, text],
    initialPageParam: 0,
    queryFn: ({ pageParam: offset }) =>
      ask<DataGridQueryResponse<UiResource>>(DataGridIpcChannel.QUERY, {
        database,
        entity: "resources",
        filters: [
          { field: "datastoreGuid", operator: "eq", value: guid },
          { field: "isDirectory", operator: "eq", value: false },
          ...(text ? [{ field: "originalName", operator: "contains", value: text }] : []),
        ],
        sorts: [{ field: "originalName", direction: "asc" }],
        pagination: { limit: PAGE_SIZE, offset },
      } satisfies DataGridQueryRequest),
    getNextPageParam: ({ hasMore }, pages) => (hasMore ? pages.length * PAGE_SIZE : undefined),
    placeholderData: keepPreviousData,
  });
}

function Files({ files, datastore }: { files: readonly UiResource[]; datastore: UiDatastore }) {
  const [clicked, setClicked] = useState<UiResource>();
  const { itemProps, onKeyDown } = useRovingFocus(files.map(({ _id }) => _id));
  const { mutate: goToUse } = useMutation({
    mutationFn: (file: UiResource) => findUse(file, datastore),
    onSuccess: (place) => {
      window.location.hash = place;
    },
    onError: (error) => notify("error", explainProblem(error).reason),
  });

  const toFile = (file: UiResource): AnyFile => ({
    ...{ name: file.originalName, fileName: file.originalName },
    findTarget: async () => targetOf(file),
    findPath: () => findPath(file),
    onShowUse: file.referencedBy ? () => goToUse(file) : undefined,
  });
  const chooseClicked = (event: MouseEvent) => {
    const id = (event.target as Element).closest<HTMLElement>("[data-file]")?.dataset.file;
    const file = files.find(({ _id }) => _id === id);
    if (file) setClicked(file);
    else event.preventDefault();
  };
  return (
    <RightClickMenu groups={clicked ? menuOf("file", toFile(clicked)) : []}>
      <ul
        onContextMenu={chooseClicked}
        onKeyDown={onKeyDown}
        className="grid grid-cols-[repeat(auto-fill,minmax(8.5rem,1fr))] gap-3"
      >
        {files.map((file) => (
          <li key={file._id} data-file={file._id} className="group/row relative">
            <button
              type="button"
              {...itemProps(file._id)}
              onClick={() => void openInProgram(toFile(file))}
              title={`Open ${file.originalName}`}
              className="group w-full rounded-lg text-left"
            >
              <FilePreview file={file} />
              <span className="mt-1.5 block truncate px-0.5">{file.originalName}</span>
              <span className="block px-0.5 text-xs text-text-tertiary">{formatBytes(file.size)}</span>
            </button>
            <RowMenuButton />
          </li>
        ))}
      </ul>
    </RightClickMenu>
  );
}

const targetOf = ({ vaultId, datastoreGuid, rootPath, path }: UiResource): ShellTarget => ({
  type: "virtual",
  vaultId,
  datastoreGuid,
  resourcePath: `${rootPath}${path}`,
});

async function findPath({ vaultId, datastoreGuid, _id: filename }: UiResource): Promise<string> {
  const request = { vaultId, datastoreGuid, filename };
  const found = await ask<ResolveResourceResponse>(DatastoreIpcChannel.RESOLVE_RESOURCE, request);
  if (!found.found) throw new Error("It is not in the vault any more.");
  return found.absolutePath;
}

/** The address of the block that shows the file. Another import of the same export has a block of the same id. */
async function findUse({ vaultId, referencedBy }: UiResource, { _id }: UiDatastore): Promise<string> {
  const block = await findFirst(vaultId, "blocks", [
    { field: "datastoreId", operator: "eq", value: _id },
    { field: "sourceUid", operator: "eq", value: referencedBy },
  ]);
  if (!block) throw new Error("Nothing in the source shows this file any more.");
  return placeOfBlock(block);
}
