/*
 * Lists the files of a source as a grid that can be filtered, paged through, selected and opened.
 * SourceFiles holds the filter text and loads pages of names in order; Files shows those that have
 * come and handles pointer, keyboard and menus. The selection counts places in the whole filtered
 * list, not just in the loaded part, so it can reach files that were never shown. Those are read
 * with the same filters and order when a deed needs them. Both ways of reading go through
 * fetchFiles, which keeps the places in agreement.
 */
import { keepPreviousData, useInfiniteQuery, useMutation } from "@tanstack/react-query";
import { type KeyboardEvent, type MouseEvent, useState } from "react";
import { DatastoreIpcChannel } from "../../../../shared/channels/datastore.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type { UiPagination } from "../../../../shared/data-grid/ui-records.ts";
import type { UiResource } from "../../../../shared/data-grid/ui-resource.ts";
import { formatBytes } from "../../../../shared/format-bytes.ts";
import type { ShellTarget } from "../../../main/services/shell/shell-target.ts";
import { ask } from "../bridge/ask.ts";
import type { AnyFile } from "../content/media/any-file.ts";
import { openInProgram } from "../content/media/file-deeds.ts";
import { menuOf } from "../deeds/menu-of.ts";
import { formatCount } from "../formats/numbers.ts";
import { notify } from "../notifications/notify.ts";
import { Button } from "../primitives/button.tsx";
import { cx } from "../primitives/cx.ts";
import { RightClickMenu } from "../primitives/menu.tsx";
import { RowMenuButton } from "../primitives/row-menu-button.tsx";
import { SearchField } from "../primitives/search-field.tsx";
import { Section } from "../primitives/section.tsx";
import { SelectionBar } from "../primitives/selection-bar.tsx";
import { Skeleton } from "../primitives/skeleton.tsx";
import { useSelection } from "../primitives/use-selection.ts";
import { explainProblem } from "../problems/explain-problem.ts";
import { Problem } from "../problems/problem.tsx";
import { findFirst } from "../queries/find-first.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { queryRows } from "../queries/query-rows.ts";
import { useVault } from "../queries/vault-context.ts";
import { placeOfBlock } from "../reading/place-of-block.ts";
import { FilePreview } from "./file-preview.tsx";
import { useRovingFocus } from "./roving-focus.ts";

/**
 * Also the step of the offsets in useFiles, so each page has to be asked for with exactly this
 * limit.
 */
const PAGE_SIZE = 60;
/** For whoever does something with many. */
const READ_AT_ONCE = 500;
/** With fewer, a glance finds what one looks for. */
const FILTERED_FROM = 24;

/** The pictures and other files that came with the source. */
export function SourceFiles({ datastore }: { datastore: UiDatastore }) {
  const [text, setText] = useState("");
  const files = useFiles(datastore, text.trim());
  const pages = files.data?.pages ?? [];
  // The first page's count stands for the whole list, including files that have not been loaded.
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
  // A source without files has no such section. With a filter it stays, since the field is needed
  // to change the text again.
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
        <Files key={text.trim()} files={shown} total={total} text={text.trim()} datastore={datastore} />
      )}
      {files.hasNextPage && (
        <Button className="mt-3" busy={files.isFetchingNextPage} onClick={() => files.fetchNextPage()}>
          Show {formatCount(Math.min(PAGE_SIZE, total - shown.length))} more
        </Button>
      )}
    </Section>
  );
}

/**
 * The text is part of the key, so each filter has its own pages. While a new one loads, the former
 * list stays as placeholder data; otherwise the list would be pending again, and the skeleton
 * would replace the search field during typing.
 */
function useFiles({ guid }: UiDatastore, text: string) {
  const { id: database } = useVault();
  return useInfiniteQuery({
    queryKey: [QueryFamily.CONTENT, database, "files", guid, text],
    initialPageParam: 0,
    queryFn: ({ pageParam: offset }) => fetchFiles({ database, guid, text }, { limit: PAGE_SIZE, offset }),
    // The offset of the next page: after two pages it is 2 × 60 = 120. Undefined tells the query
    // that there are no more.
    getNextPageParam: ({ hasMore }, pages) => (hasMore ? pages.length * PAGE_SIZE : undefined),
    placeholderData: keepPreviousData,
  });
}

/**
 * Names one filtered list. Pages and selections must use the same three values, or their places
 * would mean different files.
 */
interface FileList {
  readonly database: string;
  readonly guid: string;
  /** What their names hold. */
  readonly text: string;
}

/**
 * Folders are left out, and an empty text adds no filter on names. The order by name is what gives
 * a place in the list its meaning from one request to the next.
 */
function fetchFiles({ database, guid, text }: FileList, pagination: UiPagination) {
  return queryRows({
    database,
    entity: "resources",
    pagination,
    filters: [
      { field: "datastoreGuid", operator: "eq", value: guid },
      { field: "isDirectory", operator: "eq", value: false },
      ...(text ? [{ field: "originalName", operator: "contains", value: text }] : []),
    ],
    sorts: [{ field: "originalName", direction: "asc" }],
  });
}

/** Those from one place of the list to another. */
async function readFiles(list: FileList, first: number, last: number): Promise<readonly UiResource[]> {
  const files: UiResource[] = [];
  // Both ends are included. From 0 to 1199 it reads at 0, 500 and 1000, one after another, so the
  // files arrive in the order of the list.
  for (let offset = first; offset <= last; offset += READ_AT_ONCE) {
    // The last step takes just what remains: at offset 1000 with last 1199 that is 1200 − 1000 =
    // 200.
    const limit = Math.min(READ_AT_ONCE, last + 1 - offset);
    files.push(...(await fetchFiles(list, { limit, offset })).data);
  }
  return files;
}

interface FilesProps {
  /** Those that have come. */
  readonly files: readonly UiResource[];
  /**
   * How many the filter finds altogether, which may be more than files holds.
   */
  readonly total: number;
  readonly text: string;
  readonly datastore: UiDatastore;
}

/**
 * SourceFiles keys this by the filter text, so another filter mounts it anew and drops the
 * selection, whose places would no longer fit.
 */
function Files({ files, total, text, datastore }: FilesProps) {
  const { id: database } = useVault();
  // Finds the place of the file around an element by the data-file attribute of its list item.
  // Gives -1 for null and for the gaps between items.
  const placeOf = (element: Element | null) => {
    const id = element?.closest<HTMLElement>("[data-file]")?.dataset.file;
    return files.findIndex(({ _id }) => _id === id);
  };
  const selection = useSelection<UiResource>({
    count: total,
    // Undefined for places that are counted but not loaded yet.
    at: (index) => files[index],
    indexOf: (id) => {
      const index = files.findIndex(({ _id }) => _id === id);
      return index < 0 ? undefined : index;
    },
    // Reads from the vault rather than from the loaded files, as a range may reach beyond them.
    readAll: (first, last) => readFiles({ database, guid: datastore.guid, text }, first, last),
  });
  const [clicked, setClicked] = useState<UiResource>();
  const { itemProps, onKeyDown } = useRovingFocus(files.map(({ _id }) => _id));
  const { mutate: goToUse } = useMutation({
    mutationFn: (file: UiResource) => findUse(file, datastore),
    onSuccess: (place) => {
      window.location.hash = place;
    },
    // Also tells when no block shows the file any more, as findUse throws then.
    onError: (error) => notify("error", explainProblem(error).reason),
  });

  // Puts a file into the form that the file menus and openInProgram take. The target is made from
  // the fields at hand, whereas the path has to be asked for, so both are functions that run on
  // demand. Without a referencedBy there is no block to go to, and onShowUse stays undefined.
  const toFile = (file: UiResource): AnyFile => ({
    name: file.originalName,
    fileName: file.originalName,
    findTarget: async () => targetOf(file),
    findPath: () => findPath(file),
    onShowUse: file.referencedBy ? () => goToUse(file) : undefined,
  });
  const readSelected = selection.hold();
  // Reading is put off until a deed calls for it, so opening the menu for a large selection loads
  // nothing by itself.
  const menuOfSelected = menuOf("files", { read: async () => (await readSelected()).map(toFile) });
  const menuOfClicked = clicked ? menuOf("file", toFile(clicked)) : [];
  const chooseClicked = (event: MouseEvent) => {
    const file = files[placeOf(event.target as Element)];
    // A right click in a gap belongs to no file, so the event is cancelled and the former clicked
    // file stays as it was.
    if (!file) return event.preventDefault();
    setClicked(file);
    // A right click on a file outside the selection gives that up and is about this file alone.
    // Inside it, the selection stays and the menu acts on all of it.
    if (!selection.has(file._id)) selection.clear();
  };
  const moveOrSelect = (event: KeyboardEvent<HTMLElement>) => {
    // Has to be read before onKeyDown, which may move the focus. Comparing it with the focused
    // element afterwards shows whether the key moved: from place 3 to 4, press gets 3 and 4; if
    // the focus stayed, it gets 3 and undefined.
    const place = placeOf(event.target as Element);
    onKeyDown(event);
    const reached = placeOf(document.activeElement);
    if (selection.press(event, place, reached === place ? undefined : reached)) event.preventDefault();
  };
  return (
    <div>
      <RightClickMenu groups={selection.covers(clicked?._id) ? menuOfSelected : menuOfClicked}>
        <ul
          onContextMenu={chooseClicked}
          onKeyDown={moveOrSelect}
          className="grid grid-cols-[repeat(auto-fill,minmax(8.5rem,1fr))] gap-3"
        >
          {files.map((file, place) => (
            <li
              key={file._id}
              data-file={file._id}
              className={cx(
                "group/row relative isolate",
                selection.has(file._id) &&
                  "before:absolute before:-inset-1.5 before:-z-10 before:rounded-xl before:bg-sidebar-accent",
              )}
            >
              <button
                type="button"
                {...itemProps(file._id)}
                onClick={(event) => {
                  // The selection gets the click first. Only one that it does not take opens the
                  // file.
                  if (!selection.click(place, event)) void openInProgram(toFile(file));
                }}
                title={`Open ${file.originalName}`}
                className="group w-full rounded-lg text-left"
              >
                <FilePreview file={file} />
                <span className="mt-1.5 block truncate px-0.5">{file.originalName}</span>
                <span className="block px-0.5 text-xs text-text-tertiary">{formatBytes(file.size)}</span>
              </button>
              <RowMenuButton />
              {selection.has(file._id) && <span className="sr-only">Selected</span>}
            </li>
          ))}
        </ul>
      </RightClickMenu>
      <div className={cx("sticky bottom-0", selection.count > 0 && "h-14")}>
        <SelectionBar count={selection.count} groups={menuOfSelected} onClear={selection.clear} />
      </div>
    </div>
  );
}

/**
 * The two parts of the path are joined as they are, with no separator put between them.
 */
const targetOf = ({ vaultId, datastoreGuid, rootPath, path }: UiResource): ShellTarget => ({
  type: "virtual",
  vaultId,
  datastoreGuid,
  resourcePath: `${rootPath}${path}`,
});

/**
 * The file's _id serves as the filename that is looked up. A file that is not found becomes an
 * error, so callers get a path or a rejection, never an empty result.
 */
async function findPath({ vaultId, datastoreGuid, _id: filename }: UiResource): Promise<string> {
  const found = await ask(DatastoreIpcChannel.RESOLVE_RESOURCE, { vaultId, datastoreGuid, filename });
  if (!found.found) throw new Error("It is not in the vault any more.");
  return found.absolutePath;
}

/** The address of the block that shows the file. Another import of the same export has a block of the same id. */
async function findUse({ vaultId, referencedBy }: UiResource, { _id }: UiDatastore): Promise<string> {
  const block = await findFirst(vaultId, "blocks", [
    { field: "datastoreId", operator: "eq", value: _id },
    { field: "sourceUid", operator: "eq", value: referencedBy },
  ]);
  // Ends in the onError of goToUse, which shows this sentence.
  if (!block) throw new Error("Nothing in the source shows this file any more.");
  return placeOfBlock(block);
}
