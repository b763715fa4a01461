/*
 * Shows the bar above an open document and registers its commands with the palette. The find
 * button and the find command share one handler, while the three save commands each send an export
 * request over IPC and report the outcome as a notification. The title is always in the markup and
 * merely fades in once the document's own is out of sight, so the buttons don't shift.
 */
import { Braces, FileDown, Search, Sheet } from "lucide-react";
import type { ReactNode } from "react";
import { DocumentIpcChannel } from "../../../../../shared/channels/data-grid.ts";
import type { ExportDocumentRequest } from "../../../../../shared/data-grid/data-grid-requests.ts";
import { askForOutcome } from "../../bridge/ask.ts";
import { ThingMenu } from "../../deeds/thing-menu.tsx";
import { countOf } from "../../formats/numbers.ts";
import { notify } from "../../notifications/notify.ts";
import { useCommands } from "../../palette/commands.ts";
import { cx } from "../../primitives/cx.ts";
import { IconButton } from "../../primitives/icon-button.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import type { DocumentRow } from "./document-row.ts";
import type { OpenDocument } from "./open-document.ts";

interface DocumentToolbarProps {
  readonly document: OpenDocument;
  /**
   * While undefined, the bar shows no title and an export is reported as “Untitled”.
   */
  readonly root: DocumentRow | undefined;
  readonly vaultId: string;
  readonly datastoreId: number;
  /** The document's own title is out of sight. */
  readonly hasTitle: boolean;
  readonly onFind: () => void;
  /** Further buttons. */
  readonly children: ReactNode;
}

export function DocumentToolbar({
  document,
  root,
  hasTitle,
  onFind,
  children,
  ...place
}: DocumentToolbarProps) {
  const { rootId } = document;
  // Returns a handler for the given format, so the request is put together when the command runs
  // and not when it is registered.
  const save = (format: "markdown" | "json" | "csv") => () =>
    void exportDocument({
      database: place.vaultId,
      datastoreId: place.datastoreId,
      rootId: String(rootId),
      action: "save",
      format,
      documentTitle: root?.source.slice(0, MOST_TITLE_CHARS),
    });
  // “Export” has all formats; the ways to a single file are in the palette alone.
  const commands = [
    { id: "document-find", title: "Find in this document", icon: Search, shortcut: "Mod+F", run: onFind },
    { id: "document-file", title: "Export as Markdown", icon: FileDown, run: save("markdown") },
    { id: "document-json", title: "Export as JSON", icon: Braces, run: save("json") },
    { id: "document-csv", title: "Export as CSV", icon: Sheet, run: save("csv") },
  ];
  useCommands(commands.map((command) => ({ ...command, group: "Document" })));
  return (
    <header className="flex h-10 shrink-0 items-center gap-1 pr-3 pl-[calc(0.75rem+var(--back-button,0rem))]">
      <p
        aria-hidden
        className={cx(
          "min-w-0 flex-1 truncate px-2 font-medium text-text-secondary transition-opacity",
          !hasTitle && "opacity-0",
        )}
      >
        {root?.source}
      </p>
      {children}
      <IconButton icon={Search} label="Find in this document" shortcut="Mod+F" onClick={onFind} />
      <ThingMenu kind="entry" thing={{ _id: rootId, datastoreId: place.datastoreId, openIn: document }} />
    </header>
  );
}

/**
 * Limits only the title sent with an export; the one in the bar is cut by its width.
 */
const MOST_TITLE_CHARS = 200;

/**
 * Failures are caught and shown here, so callers can drop the promise without an unhandled
 * rejection.
 */
async function exportDocument(request: ExportDocumentRequest): Promise<void> {
  try {
    const answer = await askForOutcome(DocumentIpcChannel.EXPORT, request);
    // Whoever cancels gets no notification at all.
    if (answer.cancelled) return;
    const { success, missingFiles = 0 } = answer;
    // An empty title counts as missing too, hence || and not ??.
    const done = `Exported “${request.documentTitle || "Untitled"}”`;
    // Comes before the check for success: with 2 files missing the user gets the warning, not the
    // plain message of success.
    if (missingFiles > 0)
      notify("warning", `${done}, but ${countOf(missingFiles, "file")} could not be found`);
    else if (success) notify("success", done);
    else notify("error", "There is nothing left to export: the document has been deleted.");
  } catch (error) {
    notify("error", `The document could not be exported. ${explainBriefly(error)}`);
  }
}
