/*
 * Shows a small link with a spinner to a source that is being taken back, for as long as
 * goingBackStore holds one.
 */
import { useStore } from "../../bridge/store.ts";
import { Spinner } from "../../primitives/spinner.tsx";
import { placeOfAbout } from "../../reading/place-of-block.ts";
import { goingBackStore } from "./going-back.ts";

/** The source that is being taken back. Nothing while none is. */
export function GoingBackIndicator() {
  // A Map keeps the order of insertion, so of several sources the one begun first is shown.
  const [first] = useStore(goingBackStore).values();
  if (!first) return null;
  const { _id, name } = first.datastore;
  return (
    <a
      href={placeOfAbout(_id)}
      className="flex h-6 min-w-0 items-center gap-1.5 rounded px-1.5 hover:bg-surface-3 hover:text-text-primary"
    >
      <Spinner className="size-3!" />
      <span className="max-w-56 truncate">Taking {name} back</span>
    </a>
  );
}
