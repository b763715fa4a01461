import { lazy, Suspense, useDeferredValue } from "react";
import { Button } from "../primitives/button.tsx";
import { SkeletonLines } from "../primitives/skeleton.tsx";
import { type Hit, textOf } from "./hits.ts";

const DocumentView = lazy(async () => ({
  default: (await import("../reading/document/document-view.tsx")).DocumentView,
}));

interface PreviewProps {
  readonly hit: Hit;
  readonly onOpen: () => void;
}

/** The document at the place that was found. */
export function Preview({ hit, onOpen }: PreviewProps) {
  const { _id, datastoreId, document, isTitle } = useDeferredValue(hit);
  return (
    <div className="flex h-full flex-col">
      <header className="flex items-center gap-3 border-b border-border-subtle px-5 py-2">
        <p className="min-w-0 flex-1 truncate font-medium">{textOf(document.title)}</p>
        <Button size="small" onClick={onOpen}>
          Open
        </Button>
      </header>
      <div className="min-h-0 flex-1">
        <Suspense
          fallback={
            <div className="px-8 pt-10">
              <SkeletonLines />
            </div>
          }
        >
          <DocumentView
            key={_id}
            datastoreId={datastoreId}
            rootId={document._id}
            at={isTitle ? undefined : _id}
          />
        </Suspense>
      </div>
    </div>
  );
}
