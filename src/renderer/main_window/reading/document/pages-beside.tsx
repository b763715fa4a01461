/*
 * Shows the PDF that a text was taken from beside that text, turned to the page being read.
 * pagesOf finds the stored file, PagesButton flips a remembered setting, and PagesBeside reads the
 * same setting, so the two need no common parent state. Pages follows the document's visible rows
 * and passes the page number on to the viewer.
 */
import { BookOpen } from "lucide-react";
import { lazy, type ReactNode, Suspense } from "react";
import { remembered } from "../../bridge/remembered.ts";
import { useStore } from "../../bridge/store.ts";
import { readMediaFile } from "../../content/media/media-file.ts";
import { useStoredFile } from "../../content/media/stored-file.ts";
import { useCommands } from "../../palette/commands.ts";
import { IconButton } from "../../primitives/icon-button.tsx";
import type { LoadedRows } from "./arrange-rows.ts";
import type { DocumentRow } from "./document-row.ts";
import type { OpenDocument } from "./open-document.ts";

/**
 * The viewer's code is loaded only when it is first rendered, which is why it needs the Suspense
 * around it.
 */
const PdfViewer = lazy(() => import("../../pdf/pdf-viewer.tsx"));

const isBeside = remembered("pages-beside-text", true);

/** Where the document is stored whose text this is, if it is one with pages. */
export function pagesOf(root: DocumentRow | undefined): string | undefined {
  // An undefined root fails this test as well as a row at a deeper level, so the root surely
  // exists below.
  if (root?.depth !== 0) return undefined;
  const files = root.attachments.map(readMediaFile);
  return files.find(({ kind }) => kind === "pdf")?.storedUri;
}

export function PagesButton() {
  const isShown = useStore(isBeside);
  const toggle = () => isBeside.set(!isShown);
  const label = isShown ? "Hide the pages" : "Show the pages beside the text";
  useCommands([{ id: "document-pages", title: label, group: "Document", icon: BookOpen, run: toggle }]);
  return (
    <span className="hidden @3xl:contents">
      <IconButton icon={BookOpen} label={label} aria-pressed={isShown} onClick={toggle} />
    </span>
  );
}

interface PagesBesideProps {
  readonly pages: string | undefined;
  readonly document: OpenDocument;
  readonly rows: LoadedRows;
  /** The text. */
  readonly children: ReactNode;
}

/** Shows, where there is room, the page that one reads the text of. */
export function PagesBeside({ pages, document, rows, children }: PagesBesideProps) {
  // The hook stands before the && so that it runs in every render, with pages or without.
  const isShown = useStore(isBeside) && pages !== undefined;
  return (
    <div className="flex min-h-0 flex-1">
      <div className="flex min-w-0 flex-1 flex-col">{children}</div>
      {isShown && (
        <aside aria-label="Pages" className="hidden w-1/2 border-border-subtle border-l @3xl:block">
          <Pages pages={pages} document={document} rows={rows} />
        </aside>
      )}
    </div>
  );
}

function Pages({ pages, document, rows }: Omit<PagesBesideProps, "children">) {
  const { data: stored } = useStoredFile(pages);
  const { first, last } = useStore(document.window.visible);
  // The end of a slice is left out, hence the 1: with 4 to 6 in sight, rows 4, 5 and 6 are looked
  // at. Rows not yet loaded or without a page are passed over, and if none has one, the viewer
  // gets page 1.
  const seen = rows.slice(first, last + 1).find((row) => row?.page);
  if (!stored) return null;
  return (
    <Suspense>
      <PdfViewer address={stored.address} page={seen?.page ?? 1} />
    </Suspense>
  );
}
