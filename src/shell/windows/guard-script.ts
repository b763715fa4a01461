import type { OpenRequest } from "../api/page.ts";

/** What a document's guard tells the main part. */
export type GuardReport =
  | { readonly kind: "painted" | "focus-changed" | "quit-wish" }
  | { readonly kind: "command"; readonly command: "back" | "forward" }
  /** A navigation that the browser would not have announced; it is already stopped. */
  | { readonly kind: "navigation"; readonly url: string }
  | ({ readonly kind: "open-request" } & OpenRequest);

/** The script that keeps the browser's own habits out of a document. */
export function guardScript(binding: string): string {
  return `(${guardDocument})(${JSON.stringify(binding)});`;
}

/**
 * Runs in every frame of every page, in a world of its own: the page's scripts can neither reach the binding
 * nor undo the guard. It may use nothing from outside.
 */
function guardDocument(binding: string): void {
  const post = (window as unknown as Record<string, (text: string) => void>)[binding]!;
  const report = (message: GuardReport) => post(JSON.stringify(message));
  const isMac = navigator.platform.startsWith("Mac");
  const isTopFrame = window === top;

  const FUNCTION_KEYS = new Set(["F1", "F3", "F5", "F6", "F7", "F11", "F12"]);
  const BROWSER_KEYS_WITH_CONTROL = new Set([
    ..."defghjklnoprstuw123456789",
    "tab",
    "pageup",
    "pagedown",
    "f4",
    "f5",
  ]);
  const BROWSER_KEYS_WITH_CONTROL_AND_SHIFT = new Set([..."abcdegijkmnopqrstw", "delete", "tab"]);

  // What is typed would be sent to services that check or complete it. Only Edge has its spelling checked elsewhere.
  function keepTypingHere(): void {
    const root = document.documentElement;
    root?.setAttribute("writingsuggestions", "false");
    if (/\bEdg\//.test(navigator.userAgent)) root?.setAttribute("spellcheck", "false");
  }
  new MutationObserver(keepTypingHere).observe(document, { childList: true });
  keepTypingHere();

  /** Letters of other scripts mean to the browser the Latin one in their place. */
  function keyOf({ key, code }: KeyboardEvent): string {
    const isOfOtherScript = /^\p{L}$/u.test(key) && !/\p{Script=Latin}/u.test(key);
    return (isOfOtherScript && code.startsWith("Key") ? code.slice("Key".length) : key).toLowerCase();
  }

  function isBrowserShortcut(event: KeyboardEvent): boolean {
    const key = keyOf(event);
    if (isMac ? event.metaKey : event.ctrlKey) {
      const keys = event.shiftKey ? BROWSER_KEYS_WITH_CONTROL_AND_SHIFT : BROWSER_KEYS_WITH_CONTROL;
      const hidesApplication = isMac && key === "h";
      return keys.has(key) && !hidesApplication;
    }
    if (event.altKey && !isMac) return ["home", "d", "e", "f"].includes(key);
    return FUNCTION_KEYS.has(event.key) || (event.shiftKey && key === "escape");
  }

  function commandOf(event: KeyboardEvent | MouseEvent): "back" | "forward" | undefined {
    if (event instanceof MouseEvent) {
      return event.button === 3 ? "back" : event.button === 4 ? "forward" : undefined;
    }
    if (event.key === "BrowserBack" || (event.altKey && !isMac && event.key === "ArrowLeft")) return "back";
    if (event.key === "BrowserForward" || (event.altKey && !isMac && event.key === "ArrowRight")) {
      return "forward";
    }
    return undefined;
  }

  function followCommand(event: KeyboardEvent | MouseEvent): void {
    const command = commandOf(event);
    if (!command) return;
    event.preventDefault();
    if (event.isTrusted) report({ kind: "command", command });
  }

  // There the key means the program that is in front: the browser would end itself.
  function followQuitKey(event: KeyboardEvent): void {
    if (!isMac || !event.metaKey || keyOf(event) !== "q") return;
    event.preventDefault();
    if (event.isTrusted && !event.repeat) report({ kind: "quit-wish" });
  }

  // The page still hears of the keys; only the browser doesn't act on them.
  addEventListener(
    "keydown",
    (event) => {
      if (isBrowserShortcut(event)) event.preventDefault();
      followQuitKey(event);
      followCommand(event);
    },
    true,
  );
  addEventListener("mouseup", followCommand, true);

  /** Any menu or drop area of the page's own comes first, even one that is the whole window. */
  function listenLast<Name extends "contextmenu" | "dragover" | "drop">(
    name: Name,
    listener: (event: WindowEventMap[Name]) => void,
  ): void {
    const moveToEnd = () => {
      removeEventListener(name, listener);
      addEventListener(name, listener);
    };
    addEventListener(name, moveToEnd, true);
  }

  listenLast("contextmenu", (event) => event.preventDefault());
  for (const name of ["dragover", "drop"] as const) {
    listenLast(name, (event) => {
      if (event.defaultPrevented) return;
      event.preventDefault();
      if (event.dataTransfer) event.dataTransfer.dropEffect = "none";
    });
  }

  // The browser would open a window of its own for these clicks.
  function askForWindow(event: MouseEvent): void {
    const asksForWindow = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
    if (!asksForWindow || event.button > 1) return;
    const link = event
      .composedPath()
      .find((element) => element instanceof HTMLAnchorElement || element instanceof HTMLAreaElement);
    if (!link?.href) return;
    event.preventDefault();
    // A script can make such a click, too.
    if (!event.isTrusted) return;
    report({ kind: "open-request", url: link.href, frameName: link.target, features: "" });
  }
  addEventListener("click", askForWindow, true);
  addEventListener("auxclick", askForWindow, true);

  // Other addresses start programs, or load without the browser announcing them.
  window.navigation?.addEventListener("navigate", (event) => {
    const { url, sameDocument } = event.destination;
    const isAnnounced = /^https?:/i.test(url) || (!isTopFrame && /^(?:about|blob|data):/i.test(url));
    if (isAnnounced || sameDocument || event.downloadRequest !== null || !event.cancelable) return;
    event.preventDefault();
    if (isTopFrame || event.userInitiated) report({ kind: "navigation", url });
  });

  for (const name of ["focus", "blur"] as const) {
    addEventListener(name, (event) => {
      if (event.target === window) report({ kind: "focus-changed" });
    });
  }

  if (!isTopFrame) return;
  // The browser then asks whether the page may be left, and so tells us of a closing window.
  addEventListener("beforeunload", (event) => event.preventDefault());
  addEventListener("DOMContentLoaded", () => {
    requestAnimationFrame(() => requestAnimationFrame(() => report({ kind: "painted" })));
  });
}
