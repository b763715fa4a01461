import { useEffect, useRef } from "react";
import { isAsLeft } from "../routing/places.ts";
import { goTo, parseRoute, useRoute } from "../routing/route.ts";

/**
 * Whoever is on a page of a source when it goes, or only came back to one, sees the list of sources. `isThere` is undefined
 * where nobody knows yet.
 */
export function useSourcesInstead(id: number | undefined, isThere: boolean | undefined): void {
  const { path } = useRoute();
  const seenId = useRef<number>(undefined);
  useEffect(() => {
    if (isThere) seenId.current = id;
    // Whoever has just left is shown this page a moment longer.
    else if (parseRoute(window.location.hash).path !== path) return;
    else if (isThere === false && (seenId.current === id || isAsLeft())) {
      goTo("/sources", {}, { replace: true });
    }
  }, [id, isThere, path]);
}
