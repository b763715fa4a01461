/*
 * Opens one document and shows a skeleton, an error, an empty notice or the text, depending on how
 * far the opening has got. The outer component supplies the scope and keys the inner one by root,
 * so another root starts with fresh state. The inner one holds a single open document for as long
 * as it is mounted: a query fills it, its store drives the rendering, and effects move it to what
 * is looked for and keep the place where reading stopped.
 */
import { useQuery } from "@tanstack/react-query";
import { FileX } from "lucide-react";
import { useEffect, useMemo, useRef, useState } from "react";
import { useStore } from "../../bridge/store.ts";
import { ContentScopeContext } from "../../content/content-scope.ts";
import { LeadAgainContext } from "../../content/links/lead-again-context.ts";
import { EmptyState } from "../../primitives/empty-state.tsx";
import { Skeleton, SkeletonLines } from "../../primitives/skeleton.tsx";
import { Problem } from "../../problems/problem.tsx";
import { QueryFamily } from "../../queries/query-family.ts";
import { useVault } from "../../queries/vault-context.ts";
import { useRoute } from "../../routing/route.ts";
import { noteReading } from "../last-read.ts";
import { DocumentPane } from "./document-pane.tsx";
import { OpenDocument } from "./open-document.ts";
import { beginVisit, findReadingPlace, keepReadingPlace } from "./reading-places.ts";

interface DocumentViewProps {
  readonly datastoreId: number;
  /** The block that it begins with. */
  readonly rootId: number;
  /** A block in it to begin reading at. */
  readonly at?: number | undefined;
  /** Whoever is led here from elsewhere goes on in the text. */
  readonly takesFocus?: boolean;
}

/** Any document of a source. A conversation reads like a conversation. */
export function DocumentView({ datastoreId, ...props }: DocumentViewProps) {
  const { id: vaultId } = useVault();
  const scope = useMemo(() => ({ vaultId, datastoreId }), [vaultId, datastoreId]);
  return (
    <ContentScopeContext value={scope}>
      <Reading key={props.rootId} vaultId={vaultId} datastoreId={datastoreId} {...props} />
    </ContentScopeContext>
  );
}

function Reading({ vaultId, datastoreId, ...props }: DocumentViewProps & { readonly vaultId: string }) {
  const { rootId, at, takesFocus = false } = props;
  const { q: search } = useRoute().params;
  const [document] = useState(() => new OpenDocument(vaultId, rootId));
  const state = useStore(document.reader.state);
  /** What is looked for may change while the document is being opened. */
  const latestAt = useRef(at);
  latestAt.current = at;
  // The result is only `true`, as the text itself lives in the open document. A cached success
  // would say nothing about a newly created one.
  const { error, refetch } = useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "document", rootId],
    queryFn: async () => {
      const isFirst = document.window.place === null;
      await document.open({ at, place: findReadingPlace(beginVisit(vaultId, rootId, at, search)) });
      // If `at` was 5 when the opening began and is 9 by now, the effect below found no place yet
      // and didn't move, so the move to 9 has to happen here.
      if (isFirst && latestAt.current !== at) await document.go({ at: latestAt.current });
      return true;
    },
    staleTime: 0,
    gcTime: 0,
  });

  useEffect(() => {
    const visit = beginVisit(vaultId, rootId, at, search);
    if (document.window.place) void document.go({ at, place: findReadingPlace(visit) });
    const keep = () => {
      const { place } = document.window;
      // Whoever types a search is often gone before being there.
      if (place && !document.isOnTheWay) {
        keepReadingPlace(visit, document.isStillAt(at) ? null : place, document.nextPlace(place));
      }
    };
    // Also for whoever ends the application while it is open.
    const unsubscribe = document.window.visible.subscribe(keep);
    // When `at` or the search changes, this runs before the next effect, so the last place is
    // still stored under the visit it belongs to.
    return () => {
      unsubscribe();
      keep();
    };
  }, [document, vaultId, rootId, at, search]);

  useEffect(() => {
    // `document` is the open document in here, hence `globalThis`. Without an `at`, focus is taken
    // only from the body or an `h1`, so that whoever is typing in a field isn't interrupted.
    const isFree = globalThis.document.activeElement?.matches("body, h1");
    if (takesFocus && (at !== undefined || isFree)) document.window.focus();
  }, [document, at, takesFocus]);

  const isThere = state !== null && state.rows.length > 0;
  useEffect(() => {
    // A preview is no reading.
    if (takesFocus && isThere) noteReading(vaultId, rootId);
  }, [vaultId, rootId, takesFocus, isThere]);

  useEffect(() => {
    if (state?.isOutdated) void refetch();
  }, [state?.isOutdated, refetch]);

  // Once something has been fetched, a failed refetch leaves the text standing instead of
  // replacing it with the error.
  if (error && !state) {
    return (
      <div className="mx-auto max-w-xl px-6 py-16">
        <Problem what="This document could not be read." error={error} onRetry={() => void refetch()} />
      </div>
    );
  }
  if (!state) return <OpeningDocument />;
  if (state.rows.length === 0) {
    return (
      <EmptyState icon={FileX} title="This is no longer here">
        It has been deleted, or its source no longer holds it.
      </EmptyState>
    );
  }
  return (
    <LeadAgainContext value={document.lead}>
      <DocumentPane document={document} state={state} datastoreId={datastoreId} vaultId={vaultId} />
    </LeadAgainContext>
  );
}

const OpeningDocument = () => (
  <div className="mx-auto flex max-w-[44rem] flex-col gap-8 px-8 pt-14">
    <Skeleton className="h-8 w-72" />
    <SkeletonLines />
  </div>
);
