/*
 * Shows the document of the chosen hit, loaded lazily with a skeleton in the meantime. The hit
 * passed in is copied into state only after it has stayed the same for a moment, so the document
 * view follows the state and not the prop.
 */
import { memo, Suspense, useEffect, useState } from "react";
import { lazySoon } from "../primitives/lazy-part.ts";
import { SkeletonLines } from "../primitives/skeleton.tsx";
import type { Hit } from "./hits.ts";

const DocumentView = lazySoon(async () => ({
  default: (await import("../reading/document/document-view.tsx")).DocumentView,
}));

/** Who holds an arrow key down passes many results. */
const REST_MS = 90;

/** The document at the place that was found. */
export const Preview = memo(function Preview({ hit }: { hit: Hit }) {
  // The first hit is shown without waiting, as it is the initial state.
  const [{ _id, datastoreId, document, isTitle }, setShown] = useState(hit);
  useEffect(() => {
    // Three hits 30 ms apart clear each other's timers, and only the third is opened, 90 ms after
    // it came.
    const timer = setTimeout(() => setShown(hit), REST_MS);
    return () => clearTimeout(timer);
  }, [hit]);
  return (
    <Suspense fallback={<Opening />}>
      <DocumentView
        datastoreId={datastoreId}
        rootId={document._id}
        at={isTitle || _id === document._id ? undefined : _id}
      />
    </Suspense>
  );
});

const Opening = () => (
  <div className="px-8 pt-14">
    <SkeletonLines />
  </div>
);
