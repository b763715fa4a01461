import { useSyncExternalStore } from "react";

/** What the window shows, as its address' fragment says it: `#/sources/a1b2?view=table`. */
export interface Route {
  /** "/sources/a1b2". */
  readonly path: string;
  /** "sources", "a1b2". */
  readonly parts: readonly string[];
  readonly params: Readonly<Record<string, string>>;
}

export function parseRoute(fragment: string): Route {
  const [path = "", query = ""] = fragment.replace(/^#/, "").split("?", 2);
  const parts = path.split("/").filter(Boolean).map(decode);
  return {
    path: `/${parts.map(encodeURIComponent).join("/")}`,
    parts,
    params: Object.fromEntries(new URLSearchParams(query)),
  };
}

/** The address of a screen, for links. Parameters without a value are left out. */
export function hrefTo(path: string, params: Readonly<Record<string, string | number | undefined>> = {}) {
  const given = Object.entries(params).filter(([, value]) => value !== undefined && value !== "");
  const query = new URLSearchParams(given.map(([name, value]) => [name, String(value)])).toString();
  return `#${path}${query && `?${query}`}`;
}

/** `replace` leaves no step behind for the back command. */
export function goTo(
  path: string,
  params?: Readonly<Record<string, string | number | undefined>>,
  { replace = false }: { replace?: boolean } = {},
): void {
  const href = hrefTo(path, params);
  if (href === window.location.hash) return;
  if (!replace) {
    window.location.hash = href;
    return;
  }
  window.history.replaceState(window.history.state, "", href);
  window.dispatchEvent(new HashChangeEvent("hashchange"));
}

let latest = { fragment: "", route: parseRoute("") };

function readRoute(): Route {
  const fragment = window.location.hash;
  if (fragment !== latest.fragment) latest = { fragment, route: parseRoute(fragment) };
  return latest.route;
}

function subscribe(listener: () => void): () => void {
  window.addEventListener("hashchange", listener);
  return () => window.removeEventListener("hashchange", listener);
}

export function useRoute(): Route {
  return useSyncExternalStore(subscribe, readRoute);
}

function decode(part: string): string {
  try {
    return decodeURIComponent(part);
  } catch {
    return part;
  }
}
