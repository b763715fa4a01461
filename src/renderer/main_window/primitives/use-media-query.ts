import { useSyncExternalStore } from "react";

/** Whether the window is as a media query says, such as "(min-width: 80rem)". */
export function useMediaQuery(query: string): boolean {
  const media = window.matchMedia(query);
  const subscribe = (listener: () => void) => {
    media.addEventListener("change", listener);
    return () => media.removeEventListener("change", listener);
  };
  return useSyncExternalStore(subscribe, () => media.matches);
}
