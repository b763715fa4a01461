import { useQuery } from "@tanstack/react-query";
import { FileX } from "lucide-react";
import { useLayoutEffect, useMemo, useState } from "react";
import { useStore } from "../../bridge/store.ts";
import { ContentScopeContext } from "../../content/content-scope.ts";
import { EmptyState } from "../../primitives/empty-state.tsx";
import { Skeleton, SkeletonLines } from "../../primitives/skeleton.tsx";
import { Problem } from "../../problems/problem.tsx";
import { QueryFamily } from "../../queries/query-family.ts";
import { useVault } from "../../queries/vault-context.ts";
import { useRoute } from "../../routing/route.ts";
import { DocumentBlock } from "./document-block.tsx";
import { OpenDocument } from "./open-document.ts";

interface DocumentViewProps {
  readonly datastoreId: number;
  /** The block that it begins with. */
  readonly rootId: number;
  /** A block in it to begin reading at. */
  readonly at?: number;
}

/** Any document of a source. A conversation reads like a conversation. */
export function DocumentView(props: DocumentViewProps) {
  const { id: vaultId } = useVault();
  const { datastoreId, rootId } = props;
  const scope = useMemo(() => ({ vaultId, datastoreId }), [vaultId, datastoreId]);
  return (
    <ContentScopeContext value={scope}>
      <Reading key={`${vaultId}/${rootId}`} vaultId={vaultId} {...props} />
    </ContentScopeContext>
  );
}

function Reading({ vaultId, rootId, at }: DocumentViewProps & { vaultId: string }) {
  const [document] = useState(() => new OpenDocument(vaultId, rootId));
  const { q: highlight = "" } = useRoute().params;
  const state = useStore(document.reader.state);
  const opening = useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "document", rootId],
    queryFn: async () => {
      await document.open(at === undefined ? null : { id: at, offset: 120 });
      return true;
    },
    staleTime: 0,
    gcTime: 0,
  });
  if (!state) {
    return opening.isError ? (
      <div className="mx-auto max-w-xl px-6 py-16">
        <Problem
          what="This document could not be read."
          error={opening.error}
          onRetry={() => void opening.refetch()}
        />
      </div>
    ) : (
      <div className="mx-auto flex max-w-3xl flex-col gap-8 px-8 pt-10">
        <Skeleton className="h-8 w-72" />
        <SkeletonLines />
      </div>
    );
  }
  if (state.rows.length === 0) {
    return (
      <EmptyState icon={FileX} title="This is no longer here">
        It has been deleted, or its source no longer holds it.
      </EmptyState>
    );
  }
  return <Blocks document={document} highlight={highlight} />;
}

function Blocks({ document, highlight }: { document: OpenDocument; highlight: string }) {
  const { window } = document;
  const { rows, above, below } = useStore(window.drawn);
  // biome-ignore lint/correctness/useExhaustiveDependencies: after each change of the rows
  useLayoutEffect(window.settle, [rows]);
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls
    <div ref={window.attach} tabIndex={0} className="h-full overflow-y-auto outline-none">
      <div style={{ height: above }} />
      {rows.map(({ index, place }) => (
        <div
          key={place?.row.id ?? `unknown-${index}`}
          ref={window.attachRow}
          data-index={index}
          data-block={place?.row.id}
          className="mx-auto max-w-3xl px-8 text-base"
        >
          {place ? (
            <DocumentBlock place={place} highlight={highlight} onToggle={document.toggle} />
          ) : (
            <div className="h-14 py-2">
              <Skeleton className="h-4 w-11/12" />
            </div>
          )}
        </div>
      ))}
      <div style={{ height: below }} />
    </div>
  );
}
