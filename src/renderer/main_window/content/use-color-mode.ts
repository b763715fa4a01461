import { useSyncExternalStore } from "react";

const ATTRIBUTE = "data-kb-theme";

/** For drawings that take the theme's colours when they are made. */
export const useColorMode = (): string =>
  useSyncExternalStore(subscribe, () => document.documentElement.getAttribute(ATTRIBUTE) ?? "light");

function subscribe(listener: () => void): () => void {
  const observer = new MutationObserver(listener);
  observer.observe(document.documentElement, { attributeFilter: [ATTRIBUTE] });
  return () => observer.disconnect();
}
