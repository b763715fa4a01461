import { type KeyboardEvent, useMemo, useState } from "react";
import { useSize } from "../dashboard/use-size.ts";
import { Problem } from "../problems/problem.tsx";
import { useVault } from "../queries/vault-context.ts";
import { placeOfBlock } from "../reading/place-of-block.ts";
import { NothingFound } from "./nothing-found.tsx";
import { Preview } from "./preview.tsx";
import { rememberSearch } from "./recent-searches.ts";
import { ResultList } from "./result-list.tsx";
import { type ResultRow, toResultRows } from "./result-rows.ts";
import { SearchField } from "./search-field.tsx";
import { changeSearch, readSearch, useSearchParams } from "./search-route.ts";
import { SearchStart } from "./search-start.tsx";
import { SearchSummary } from "./search-summary.tsx";
import { hasFindableWord } from "./search-text.ts";
import type { HitPage } from "./search-vault.ts";
import { useSearch } from "./use-search.ts";
import { useTypedText } from "./use-typed-text.ts";
import { findVisit, type Selection } from "./visits.ts";
import { walkList } from "./walk-list.ts";

const LIST_ID = "search-results";
/** In pixels. Below it the styles let the results fill the screen. */
const LEAST_PREVIEWED_WIDTH = 768;
const NO_PAGES: readonly HitPage[] = [];
const NOTHING_CHOSEN = { chosenId: null, previewedId: null, openedDocuments: new Set<number>() };

/** The field with its results, and beside them, where there is room, the document of one. */
export function SearchPanes() {
  const { id: vaultId } = useVault();
  const [panes, { width }] = useSize<HTMLDivElement>();
  const params = useSearchParams();
  const [text, setText] = useTypedText(params);
  const search = readSearch(text, params);
  const name = JSON.stringify([vaultId, search]);
  const results = useSearch(search);
  const { data, error, isPlaceholderData: isEarlier } = results;

  const [latest, setLatest] = useState<Selection>(() => findVisit(name) ?? { name, ...NOTHING_CHOSEN });
  const selection = latest.name === name ? latest : { name, ...NOTHING_CHOSEN };
  const select = (change: Partial<Selection>) => setLatest({ ...selection, ...change });

  const isSearch = hasFindableWord(text);
  const pages = (isSearch && data?.pages) || NO_PAGES;
  const hasMore = pages.at(-1)?.nextOffset !== undefined;
  const { openedDocuments } = selection;
  const rows = useMemo(() => toResultRows(pages, openedDocuments), [pages, openedDocuments]);
  const chosen = rows.findIndex(({ id }) => id === selection.chosenId);
  const previewed = rows.find(({ id }) => id === selection.previewedId) ?? rows[0];

  const noteSearch = () => {
    rememberSearch(vaultId, text);
    // The address may not have followed yet, and back leads to it.
    changeSearch(params, { q: text });
  };
  const run = (row: ResultRow) => {
    if (row.kind === "hit") {
      // Who comes back finds it chosen.
      select({ chosenId: row.id, previewedId: row.id });
      noteSearch();
      window.location.assign(placeOfBlock(row.hit, text));
      return;
    }
    const opened = new Set(openedDocuments).add(row.documentId);
    // The first of the new rows stands where "more" stood.
    const { id } = toResultRows(pages, opened)[rows.indexOf(row)]!;
    select({ openedDocuments: opened, chosenId: id, previewedId: id });
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    const next = walkList(event, chosen, rows.length);
    const row = rows[chosen];
    if (next !== null) select({ chosenId: rows[next]!.id, previewedId: rows[next]!.id });
    else if (event.key === "Enter" && row && !isEarlier) run(row);
    else if (event.key === "Enter") {
      noteSearch();
      if (rows[0] && !isEarlier) select({ chosenId: rows[0].id, previewedId: rows[0].id });
    } else if (event.key === "Escape" && selection.chosenId) select({ chosenId: null });
    else if (event.key === "Escape") setText("");
    else return;
    event.preventDefault();
  };

  return (
    <div ref={panes} className="@container flex h-full">
      <section
        aria-label="Results"
        className="flex h-full w-full min-w-0 flex-col @3xl:w-[46%] @3xl:max-w-2xl"
      >
        <SearchField
          text={text}
          isSearching={results.isFetching}
          listId={LIST_ID}
          hasResults={rows.length > 0}
          chosenId={rows[chosen]?.id}
          onChange={setText}
          onKeyDown={onKeyDown}
        />
        {!isSearch && <SearchStart text={text} onSearch={(recent) => changeSearch(params, { q: recent })} />}
        {isSearch && error && (
          <div className="px-3 py-2">
            <Problem
              what="Your vault could not be searched."
              error={error}
              onRetry={() => void results.refetch()}
            />
          </div>
        )}
        {isSearch && data && (
          <>
            <SearchSummary pages={pages} rows={rows} isComplete={!hasMore} />
            {rows.length > 0 ? (
              <ResultList
                id={LIST_ID}
                rows={rows}
                selection={selection}
                previewedId={previewed?.id}
                isEarlier={isEarlier}
                hasMore={hasMore}
                onEnd={() => isEarlier || results.isFetching || void results.fetchNextPage()}
                onRun={run}
                onPoint={(row) => select({ previewedId: row.id })}
              />
            ) : (
              !isEarlier && <NothingFound text={text} params={params} />
            )}
          </>
        )}
      </section>
      {width >= LEAST_PREVIEWED_WIDTH && (
        <section
          aria-label={previewed && "Preview"}
          className="h-full min-w-0 flex-1 border-l border-border-subtle"
        >
          {previewed?.kind === "hit" && <Preview hit={previewed.hit} />}
        </section>
      )}
    </div>
  );
}
