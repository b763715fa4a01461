/*
 * Lays out an open document: toolbar, find bar, pages beside the rows, and a message over them
 * when a fetch has failed. The first row, which may not be fetched yet, decides about the pages
 * and whether the rows are drawn as mail. Text typed in the find bar takes precedence over the
 * route's search as what is highlighted.
 */
import { useMemo, useRef, useState, useSyncExternalStore } from "react";
import { Problem } from "../../problems/problem.tsx";
import { useRoute } from "../../routing/route.ts";
import type { DocumentState } from "./document-reader.ts";
import { DocumentRows } from "./document-rows.tsx";
import { DocumentToolbar } from "./document-toolbar.tsx";
import { FindBar } from "./find-bar.tsx";
import type { OpenDocument } from "./open-document.ts";
import { outlineKindOf } from "./outline.ts";
import { OutlineButton } from "./outline-button.tsx";
import { PagesBeside, PagesButton, pagesOf } from "./pages-beside.tsx";

interface DocumentPaneProps {
  readonly document: OpenDocument;
  readonly state: DocumentState;
  readonly vaultId: string;
  readonly datastoreId: number;
}

/** The document with what can be done with it. */
export function DocumentPane({ document, state, vaultId, datastoreId }: DocumentPaneProps) {
  const { q: search = "" } = useRoute().params;
  // Null while the find bar is closed, an empty string when it is open without text. Either way
  // the route's search stays highlighted.
  const [find, setFind] = useState<string | null>(null);
  const findInput = useRef<HTMLInputElement>(null);
  const { visible } = document.window;
  // The snapshot is a boolean, so scrolling from row 3 to row 4 doesn't render the pane anew; only
  // leaving or reaching row 0 does.
  const hasTitle = useSyncExternalStore(visible.subscribe, () => visible.value.first > 0);
  const root = state.rows[0];
  const pages = pagesOf(root);
  const outline = useMemo(() => outlineKindOf(state.rows), [state.rows]);
  // A phrase, whatever signs it has.
  const highlight = find ? `"${find.replaceAll('"', " ")}"` : search;
  return (
    <div className="@container relative flex h-full flex-col">
      <DocumentToolbar
        document={document}
        root={root}
        datastoreId={datastoreId}
        vaultId={vaultId}
        hasTitle={hasTitle}
        onFind={() => {
          setFind((text) => text ?? "");
          // Selects what an open bar already holds, ready to be typed over. While the bar is
          // closed there is no input yet, and nothing happens.
          findInput.current?.select();
        }}
      >
        {pages && <PagesButton />}
        {outline && <OutlineButton document={document} vaultId={vaultId} kind={outline} />}
      </DocumentToolbar>
      {find !== null && (
        <FindBar
          document={document}
          vaultId={vaultId}
          input={findInput}
          text={find}
          onChange={setFind}
          onClose={() => {
            setFind(null);
            document.window.focus();
          }}
        />
      )}
      <PagesBeside pages={pages} document={document} rows={state.rows}>
        <DocumentRows
          document={document}
          highlight={highlight}
          datastoreId={datastoreId}
          isMail={root?.mail != null}
        />
      </PagesBeside>
      {state.error !== null && (
        <div className="absolute inset-x-6 bottom-4 mx-auto max-w-xl rounded-lg bg-surface-0 shadow-floating">
          <Problem
            what="The next part could not be read."
            error={state.error}
            onRetry={document.reader.retry}
          />
        </div>
      )}
    </div>
  );
}
