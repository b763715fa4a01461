/*
 * Draws the icon of a source from the text in its metadata. The part before the colon names the
 * set: an emoji is drawn as text, a "lucide" name goes to a component loaded on demand, and
 * anything else gives the icon of the kind.
 */
import { lazy, Suspense } from "react";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { cx } from "../primitives/cx.ts";
import { kindOf } from "./datasource-kinds.ts";

/**
 * Fetched when the first named icon is drawn, so kinds and emoji do without it.
 */
const NamedIcon = lazy(() => import("./named-icon.tsx"));

interface DatastoreIconProps {
  readonly datastore: Pick<UiDatastore, "datasourceName" | "metadata">;
  readonly className?: string;
}

/** The icon that the user gave the source, or that of its kind. */
export function DatastoreIcon({ datastore, className }: DatastoreIconProps) {
  const size = cx("size-4 shrink-0", className);
  const KindIcon = kindOf(datastore.datasourceName).icon;
  // Made before the choice, as it is also the fallback handed to NamedIcon.
  const ofKind = <KindIcon aria-hidden className={size} />;
  const [set, name] = splitIcon(datastore.metadata?.icon);
  if (set === "emoji") return <Emoji className={size}>{name}</Emoji>;
  if (set !== "lucide") return ofKind;
  // An empty span of the same size holds the place while the component loads, so nothing beside it
  // moves.
  return (
    <Suspense fallback={<span aria-hidden className={size} />}>
      <NamedIcon name={name} className={size} fallback={ofKind} />
    </Suspense>
  );
}

/** Drawn, so that it has exactly the size of an icon, whatever that is. */
const Emoji = ({ className, children }: { className: string; children: string }) => (
  <svg aria-hidden viewBox="0 0 24 24" className={className}>
    <text x="12" y="12.5" fontSize="20" textAnchor="middle" dominantBaseline="central" fill="currentColor">
      {children}
    </text>
  </svg>
);

/** "lucide:book" → "lucide", "book". */
function splitIcon(icon: unknown): [set: string, name: string] {
  const text = typeof icon === "string" ? icon : "";
  const colon = text.indexOf(":");
  // Without a colon the index is -1, and slicing to -1 would drop just the last letter. Raised to
  // 0 it gives an empty set, which leads to the icon of the kind.
  return [text.slice(0, Math.max(0, colon)), text.slice(colon + 1)];
}
