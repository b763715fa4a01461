/*
 * Picks a screen from the parts of the route: all sources without an id, a past event under
 * “history”, and otherwise a redirect to the source's own page.
 */
import { useEffect } from "react";
import { ScreenSkeleton } from "../frame/screen-skeleton.tsx";
import { goTo, useRoute } from "../routing/route.ts";
import { AllSources } from "./all-sources.tsx";
import { PastEvent } from "./history/past-event.tsx";

export default function SourcesScreen() {
  const [, id, view, item] = useRoute().parts;
  if (id === undefined) return <AllSources />;
  // The key mounts the screen anew for another event. A missing or non-numeric event id becomes 0.
  if (view === "history") return <PastEvent key={`${id}/${item}`} id={id} eventId={Number(item) || 0} />;
  return <ToAbout key={id} id={id} />;
}

/** What stood here has moved to the page of the source. */
function ToAbout({ id }: { readonly id: string }) {
  // Replaces the history entry, so going back doesn't land here and redirect again.
  useEffect(() => goTo(`/browse/${encodeURIComponent(id)}`, { view: "about" }, { replace: true }), [id]);
  return <ScreenSkeleton />;
}
