/*
 * Joins the search field, the result list and the preview into one screen, and holds what is
 * chosen in them. Typed text and address make up a search; its name ties together the selection,
 * the selected hits and the mark that somebody is using the results. Pages of the search by word
 * come through useSearch, and a second answer from useJoinedAnswer is merged in once it is taken.
 * From these the rows are derived, and keyboard, list and summary all act on those same rows.
 * While a new search has no results yet, the earlier ones stay in view.
 */
import {
  type KeyboardEvent,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react";
import { useStore } from "../bridge/store.ts";
import { useSize } from "../dashboard/use-size.ts";
import { useSettled } from "../imports/use-settled.ts";
import { Problem } from "../problems/problem.tsx";
import { useVault } from "../queries/vault-context.ts";
import { placeOfBlock } from "../reading/place-of-block.ts";
import { rememberSearch } from "./earlier-searches.ts";
import { foundEntries } from "./found-entries.ts";
import { isGrouped, noteOpenedGroup, noteOpenedHit } from "./grouping.ts";
import type { Hit } from "./hits.ts";
import { joinAnswers } from "./join-answers.ts";
import { NearSubject } from "./near-subject.tsx";
import { NothingFound } from "./nothing-found.tsx";
import { useOwnWriting } from "./own-writing.ts";
import { Preview } from "./preview.tsx";
import { ResultList } from "./result-list.tsx";
import { type ResultRow, toResultRows, toSingleRows } from "./result-rows.ts";
import { SearchField } from "./search-field.tsx";
import { changeSearch, readSearch, useSearchParams } from "./search-route.ts";
import { SearchStart } from "./search-start.tsx";
import { SearchStopped } from "./search-stopped.tsx";
import { SearchSummary } from "./search-summary.tsx";
import { SearchWait } from "./search-wait.tsx";
import { isForResults, useSelectedHits } from "./selected-hits.ts";
import { isSearchable, useFindCount, useJoinedAnswer, useSearch } from "./use-search.ts";
import { useTypedText } from "./use-typed-text.ts";
import { findVisit, type Selection } from "./visits.ts";
import { walkList } from "./walk-list.ts";
import { WrittenHere } from "./written-here.tsx";

const LIST_ID = "search-results";
/** In pixels. Below it the styles let the results fill the screen. */
const LEAST_PREVIEWED_WIDTH = 768;
const LATE_MS = 1000;
/**
 * One shared array: as long as there is no data, the hits and the state they are compared with are
 * the same object, and no further render is asked for.
 */
const NO_HITS: readonly { readonly hits: readonly Hit[] }[] = [];
/**
 * The set in here is shared by each fresh selection, so it must not be added to. Opening a group
 * copies it first.
 */
const NOTHING_CHOSEN = {
  chosenId: null,
  previewedId: null,
  isJoined: false,
  openedDocuments: new Set<number>(),
};

/** The field with its results, and beside them, where there is room, the document of one. */
export function SearchPanes() {
  const { id: vaultId } = useVault();
  const [panes, { width }] = useSize<HTMLDivElement>();
  const field = useRef<HTMLInputElement>(null);
  /** The buttons beside the results go once they are pressed. */
  const thenType = (action: () => unknown) => () => {
    // Focus moves at once and doesn't wait for the action, which may return a promise.
    void action();
    field.current?.focus();
  };
  const params = useSearchParams();
  const [text, setText] = useTypedText(params);
  const search = readSearch(text, params);
  // Identifies a search within its vault. The text in it is trimmed, so "sea" and "sea " share a
  // name and a space typed at the end keeps the selection.
  const name = JSON.stringify([vaultId, search]);
  const results = useSearch(search);
  const joined = useJoinedAnswer(search);
  const { data, error, isPlaceholderData: isEarlier } = results;
  const isSearch = isSearchable(search);
  // Whoever narrows a search down means records.
  const isNarrowed = search.near !== undefined || search.time !== undefined || search.datastoreIds?.length;
  // A hook has to be called in each render, so a narrowed search hands over an empty text, and the
  // next line ignores what comes back.
  const own = useOwnWriting(isNarrowed ? "" : text);
  const writings = isSearch && !isNarrowed ? (own.data ?? []) : [];
  // Stopped before its own first page came: nothing is being fetched, nothing failed, and there is
  // no data or just that of the search before.
  const isStopped = isSearch && !results.isFetching && !error && (!data || isEarlier);

  // An earlier visit is looked up on mount alone; searches typed later begin with nothing chosen.
  const [latest, setLatest] = useState<Selection>(() => findVisit(name) ?? { name, ...NOTHING_CHOSEN });
  // A selection counts only for the search it was made in. Comparing names while rendering, rather
  // than resetting in an effect, means that no render pairs new results with an old choice.
  const selection = latest.name === name ? latest : { name, ...NOTHING_CHOSEN };
  // Builds on the selection of this render. Two calls in one handler wouldn't add up, as the
  // second would undo the first, so everything that changes together goes into one call.
  const select = (change: Partial<Selection>) => setLatest({ ...selection, ...change });

  // Held back until the pages belong to this search and are no longer unfinished, as it is
  // compared and joined with them.
  const answer = data && !isEarlier && !results.isUnfinished ? joined.data : undefined;
  const { isJoined, openedDocuments } = selection;
  const [shown, setShown] = useState(NO_HITS);
  const found = useMemo(() => {
    const pages = data?.pages ?? NO_HITS;
    return isJoined && answer ? joinAnswers(answer.hits, pages) : pages;
  }, [data, isJoined, answer]);
  // The joined order of the search before stays as well until the new results are there.
  const hits = isEarlier ? shown : found;
  // Setting state while rendering makes React render again before anything is painted. It ends
  // there: the memoized hits then equal what is shown.
  if (hits !== shown) setShown(hits);
  const groups = useStore(isGrouped);
  // The hits may still be there after a search has stopped or its text was cleared; the rows are
  // emptied here.
  const rows = useMemo(
    () => (isSearch && !isStopped ? (groups ? toResultRows(hits, openedDocuments) : toSingleRows(hits)) : []),
    [hits, openedDocuments, isSearch, isStopped, groups],
  );
  // Is -1 when nothing is chosen or the chosen row is gone. Looking up rows[-1] then gives
  // undefined, which the key handler relies on.
  const chosen = rows.findIndex(({ id }) => id === selection.chosenId);
  const selected = useSelectedHits(name, rows);
  const previewed = rows.find(({ id }) => id === selection.previewedId) ?? rows[0];
  const hasMore = results.hasNextPage;
  // Placeholder data belongs to another search and must not be counted. The check for data also
  // guards the reads of its first page in the next line.
  const isCounted = isSearch && search.near === undefined && !isEarlier && data !== undefined;
  const count = useFindCount(search, isCounted && data.pages[0]!.totalCount > 0 && !data.pages[0]!.isAnyWord);

  /** The search whose results somebody has begun to use: they stay where they are. */
  const usedSearch = useRef("");
  // Runs on pointer moves and wheel turns, so it writes to a ref, which causes no render. A new
  // search has another name and so begins unused.
  const use = () => {
    usedSearch.current = name;
  };
  // Counts close hits that the pages lack: with 4, 8 and 9 close in the answer and 8 already in a
  // page, it is 2. Once joined it is 0, and the offer goes.
  const offered = useMemo(() => {
    if (!answer || isJoined) return 0;
    const known = new Set(data?.pages.flatMap((page) => page.hits.map(({ _id }) => _id)));
    return answer.hits.filter(({ _id, isClose }) => isClose && !known.has(_id)).length;
  }, [answer, isJoined, data]);

  // Joins unasked only if the list is untouched: no pointer or wheel over it during this search
  // and no row chosen. Otherwise rows would shift under the hand, and the summary offers them
  // instead.
  const takeAnswer = useEffectEvent(() => {
    if (usedSearch.current !== name && selection.chosenId === null) select({ isJoined: true });
  });
  // Another order alone is not worth the unrest.
  useLayoutEffect(() => {
    // A layout effect runs before the browser paints, so an untouched list isn't first seen
    // without the joined hits.
    if (offered > 0) takeAnswer();
  }, [offered]);

  const isWorking = results.isFetching || joined.isFetching;
  // The second check ends it at once when the work is done, whatever useSettled still says.
  const isLate = useSettled(isWorking, LATE_MS) && isWorking;
  const stop = () => {
    void results.stop();
    void joined.stop();
  };

  // The cleanup runs when the panes go, not between searches. As an effect event it reads the
  // current state of the work, not that of the first render.
  const leave = useEffectEvent(() => isWorking && stop());
  useEffect(() => () => void leave(), []);

  // Called when a search proves to be meant: on Enter or on opening something. With a blank text
  // the address is left alone, so a search near a block keeps its block.
  const noteSearch = (openedId?: number) => {
    void rememberSearch(vaultId, text, params, openedId);
    // The address may not have followed yet, and back leads to it.
    if (text.trim()) changeSearch(params, { q: text, near: undefined });
  };
  // Opens the place of a hit, or unfolds the group behind a "more" row. The row must come from the
  // current rows, as its position is found by identity.
  const run = (row: ResultRow) => {
    if (row.kind === "hit") {
      // Who comes back finds it chosen.
      select({ chosenId: row.id, previewedId: row.id });
      noteSearch(row.hit._id);
      if (groups && !row.hit.isTitle) noteOpenedHit(vaultId, row.hit);
      // A hit that is close in meaning need not hold the typed words, so no text is passed along
      // for it.
      window.location.assign(placeOfBlock(row.hit, row.hit.isClose ? undefined : (row.hit.spelling ?? text)));
      return;
    }
    const above = rows[rows.indexOf(row) - 1];
    if (above?.kind === "hit") noteOpenedGroup(vaultId, above.hit);
    // A new set, not a changed one: the memoized rows are only worked out again when the reference
    // differs.
    const opened = new Set(openedDocuments).add(row.documentId);
    // The first of the new rows stands where "more" stood.
    const { id } = toResultRows(hits, opened)[rows.indexOf(row)]!;
    select({ openedDocuments: opened, chosenId: id, previewedId: id });
  };
  // Selecting several hits goes first, then walking the list, Enter and Escape. Each Escape takes
  // one step back: stop a late search, drop the choice, leave the near block, and at last empty
  // the field.
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method composes a character, Enter and the arrows belong to it.
    if (event.nativeEvent.isComposing) return;
    const next = walkList(event, chosen, rows.length);
    const row = rows[chosen];
    if (isForResults(event, chosen) && selected.press(event, chosen, next ?? undefined)) {
      event.preventDefault();
      return;
    }
    // Compared with null because 0, the first row, is a valid target.
    if (next !== null) select({ chosenId: rows[next]!.id, previewedId: rows[next]!.id });
    else if (event.key === "Enter" && row && !isEarlier) run(row);
    else if (event.key === "Enter") {
      // With no row chosen, the first Enter notes the search and chooses row 0, and the second one
      // opens it. While earlier results are shown, nothing is chosen or opened.
      noteSearch();
      if (rows[0] && !isEarlier) select({ chosenId: rows[0].id, previewedId: rows[0].id });
    } else if (event.key === "Escape" && isLate) stop();
    else if (event.key === "Escape" && selection.chosenId) select({ chosenId: null });
    else if (event.key === "Escape" && search.near) changeSearch(params, { near: undefined });
    else if (event.key === "Escape") setText("");
    else return;
    // Reached by handled keys alone; the others have returned and do their usual work in the
    // field.
    event.preventDefault();
  };

  const isListed = isSearch && !isStopped && data !== undefined && rows.length > 0;
  // Handed to the list when there is one, and otherwise shown by itself beneath the message.
  const writtenHere = writings.length > 0 ? { writings, onOpen: () => noteSearch() } : undefined;

  return (
    <div ref={panes} onPointerMove={use} onWheel={use} className="@container flex h-full">
      <section
        aria-label="Results"
        className="flex h-full w-full min-w-0 flex-col @3xl:w-[46%] @3xl:max-w-2xl"
      >
        <SearchField
          field={field}
          text={text}
          isSearching={isWorking}
          listId={LIST_ID}
          hasResults={rows.length > 0}
          chosenId={rows[chosen]?.id}
          onChange={setText}
          onKeyDown={onKeyDown}
        />
        {search.near !== undefined && (
          <NearSubject
            subject={isEarlier ? undefined : data?.pages[0]?.subject}
            onLeave={thenType(() => changeSearch(params, { near: undefined }))}
          />
        )}
        {!isSearch && <SearchStart text={text} />}
        {isSearch && error && (
          <div className="px-3 py-2">
            <Problem
              what="Your vault could not be searched."
              error={error}
              onRetry={() => void results.refetch()}
            />
          </div>
        )}
        {isStopped && (
          <div className="min-h-0 flex-1 overflow-y-auto">
            <SearchStopped onResume={thenType(results.refetch)} />
          </div>
        )}
        {isSearch && !isStopped && !error && (
          <SearchSummary
            page={data?.pages[0]}
            rows={rows}
            count={count}
            lack={isEarlier ? undefined : (joined.data?.lack ?? data?.pages[0]?.lack)}
            offered={offered}
            entries={foundEntries(vaultId, search, {
              hits: hits.flatMap((page) => page.hits),
              pages: data?.pages ?? [],
            })}
            onTake={thenType(() => select({ isJoined: true, chosenId: null }))}
            onStop={isLate ? thenType(stop) : undefined}
            onResume={results.isEndedEarly ? thenType(results.fetchMore) : undefined}
          />
        )}
        {isSearch && !data && results.isFetching && <SearchWait />}
        {isSearch &&
          !isStopped &&
          data &&
          (isListed ? (
            <ResultList
              id={LIST_ID}
              rows={rows}
              selection={selection}
              selected={selected}
              previewedId={previewed?.id}
              isEarlier={isEarlier}
              hasMore={hasMore}
              onEnd={() => isEarlier || results.fetchMore()}
              onRun={run}
              onPoint={(row) => select({ previewedId: row.id })}
              writtenHere={writtenHere}
            />
          ) : (
            !isEarlier &&
            !joined.isFetching &&
            !own.isFetching && (
              <div className="min-h-0 flex-1 overflow-y-auto">
                {writings.length > 0 ? (
                  <p className="px-5 pt-1 text-text-secondary">None of your sources holds this.</p>
                ) : (
                  <NothingFound search={search} params={params} />
                )}
              </div>
            )
          ))}
        {writtenHere && !isListed && <WrittenHere key={name} {...writtenHere} />}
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
