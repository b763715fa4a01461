import { type RefObject, useEffect, useRef } from "react";

/** Whoever closes a dialog doesn't want any more what it was about to do. */
export function useIsShown(): Readonly<RefObject<boolean>> {
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);
  return isShown;
}
