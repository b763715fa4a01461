import { type BridgeCodec, createBridgeCodec } from "../../../shared/bridge-codec.ts";
import type { WindowBridge } from "../../../shared/window-bridge.ts";

/** From the page: with an id when it awaits an answer. */
export type PageMessage =
  | [kind: "request", id: number, channel: string, payload?: unknown]
  | [kind: "send", channel: string, payload?: unknown]
  /** The files wait in the page until the browser has been asked for their paths. */
  | [kind: "paths", id: number]
  | [kind: "open", url: string, frameName: string, features: string];

/** To the page. */
export type MainMessage =
  | [kind: "answer", id: number, value?: unknown]
  | [kind: "failure", id: number, error: unknown]
  | [kind: "push", channel: string, payload?: unknown];

export interface BridgeSettings {
  /** The name under which the browser hands in the way to the main part; the script takes it away. */
  readonly binding: string;
  /** The name of the function that takes in what the main part sends; its `files` gives out what waits for paths. */
  readonly receiver: string;
  /**
   * Which documents may have the bridge: the one at an address, or those whose answer came with a timing entry
   * of this name. The entry's text is what `initialFlags` answers: a header is there before any script.
   */
  readonly admission: { readonly address: string } | { readonly timing: string };
}

/** The script that gives a document its bridge: `window.kestrune`, or only what `ownScript` makes of it. */
export function bridgeScript(settings: BridgeSettings, ownScript?: string): string {
  const use = ownScript === undefined ? publishBridge : `({ request, send, on }) => {\n${ownScript}\n}`;
  return `(${installBridge})(${JSON.stringify(settings)}, ${createBridgeCodec}, ${use});`;
}

interface BridgeTools extends WindowBridge {
  /** Asks the main part for a window; the page itself can't open one. */
  askForWindow(url: string, frameName: string, features: string): void;
}

/** Runs in the page, before the document's first script; so it may use nothing from outside. */
function installBridge(
  settings: BridgeSettings,
  createCodec: () => BridgeCodec,
  use: (bridge: BridgeTools) => void,
): void {
  const globals = window as unknown as Record<string, (text: string) => void>;
  const post = globals[settings.binding]!;
  delete globals[settings.binding];
  const ticket = window === top ? findTicket() : undefined;
  if (ticket === undefined) return;

  const { encode, decode } = createCodec();
  const flags = ticket && decode(ticket);
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  const waitingFiles = new Map<number, readonly File[]>();
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  let lastId = 0;
  /** Settles when the large message that is on its way, and all behind it, have arrived. */
  let arrival: Promise<void> | undefined;

  function findTicket(): string | undefined {
    const { admission } = settings;
    if ("address" in admission) return location.href.split("#")[0] === admission.address ? "" : undefined;
    const [navigation] = performance.getEntriesByType("navigation") as PerformanceNavigationTiming[];
    const entry = navigation?.serverTiming.find(({ name }) => name === admission.timing);
    return entry && decodeURIComponent(entry.description);
  }

  function tell(...message: PageMessage): void {
    post(encode(message));
  }

  /** Takes in messages, or fetches them first. Those that come meanwhile wait, so that all keep their order. */
  function receive(text: string): void {
    const isHere = text.startsWith("[");
    if (isHere && !arrival) {
      takeIn(text);
      return;
    }
    const content = isHere ? text : fetchText(text);
    const settled = Promise.allSettled([content, arrival]).then(([outcome]) => {
      if (arrival === settled) arrival = undefined;
      if (outcome.status === "fulfilled") takeIn(outcome.value);
      else reportError(outcome.reason);
    });
    arrival = settled;
  }

  async function fetchText(path: string): Promise<string> {
    const answer = await fetch(path);
    if (!answer.ok) throw new Error(`A message of the application was lost (${answer.status}).`);
    return answer.text();
  }

  function takeIn(text: string): void {
    for (const message of decode(text) as MainMessage[]) {
      if (message[0] === "push") {
        publish(message[1], message[2]);
        continue;
      }
      const [kind, id, content] = message;
      if (kind === "answer") waiting.get(id)?.resolve(content);
      else waiting.get(id)?.reject(content);
      waiting.delete(id);
    }
  }

  function publish(channel: string, payload: unknown): void {
    for (const listener of Array.from(listeners.get(channel) ?? [])) {
      try {
        listener(payload);
      } catch (error) {
        reportError(error);
      }
    }
  }

  function ask<Answer>(tellAs: (id: number) => void): Promise<Answer> {
    const id = ++lastId;
    const answer = Promise.withResolvers<unknown>();
    waiting.set(id, answer);
    try {
      tellAs(id);
    } catch (error) {
      waiting.delete(id);
      answer.reject(error);
    }
    return answer.promise as Promise<Answer>;
  }

  function giveFiles(id: number): readonly File[] {
    const files = waitingFiles.get(id) ?? [];
    waitingFiles.delete(id);
    return files;
  }

  Object.defineProperty(window, settings.receiver, { value: Object.assign(receive, { files: giveFiles }) });

  use({
    request: (channel, payload) =>
      ask((id) => {
        if (payload === undefined) tell("request", id, channel);
        else tell("request", id, channel, payload);
      }),
    pathsOf: (files) =>
      ask((id) => {
        waitingFiles.set(id, [...files]);
        tell("paths", id);
      }),
    send(channel, payload) {
      if (payload === undefined) tell("send", channel);
      else tell("send", channel, payload);
    },
    on<Payload>(channel: string, listener: (payload: Payload) => void) {
      const own = (payload: unknown) => listener(payload as Payload);
      const others = listeners.get(channel) ?? new Set();
      listeners.set(channel, others.add(own));
      return () => void others.delete(own);
    },
    initialFlags: () => flags as ReturnType<WindowBridge["initialFlags"]>,
    askForWindow: (url, frameName, features) => tell("open", url, frameName, features),
  });
}

/** Runs in the page too. */
function publishBridge({ askForWindow, ...bridge }: BridgeTools): void {
  Object.defineProperty(window, "kestrune", { value: Object.freeze(bridge) });
  // The browser would report only those features that it knows.
  window.open = (url = "about:blank", frameName = "", features = "") => {
    askForWindow(new URL(url, document.baseURI).href, frameName, features);
    return null;
  };
}
