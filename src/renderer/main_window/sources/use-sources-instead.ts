import { useEffect, useRef } from "react";
import { isAsLeft } from "../routing/places.ts";
import { goTo } from "../routing/route.ts";

/**
 * Whoever is on a page of a source when it goes, or only came back to one, sees the list of sources. `isThere` is undefined
 * where nobody knows yet.
 */
export function useSourcesInstead(id: number | undefined, isThere: boolean | undefined): void {
  const seenId = useRef<number>(undefined);
  useEffect(() => {
    if (isThere) seenId.current = id;
    else if (isThere === false && (seenId.current === id || isAsLeft())) {
      goTo("/sources", {}, { replace: true });
    }
  }, [id, isThere]);
}
