import { randomBytes } from "node:crypto";
import type { CDPSession, Protocol } from "puppeteer-core";
import { createBridgeCodec } from "../../../shared/bridge-codec.ts";
import { BridgeChannel } from "../../../shared/channels/bridge.ts";
import { EncodedAnswer } from "../../../shared/encoded-answer.ts";
import { PAGE_ORIGIN } from "../../../shared/page-address.ts";
import type { NamedLogger } from "../../main/core/logging/named-logger.ts";
import type { OpenRequest, ShellPage } from "../api/page.ts";
import type { RequestEvent } from "../api/request-hub.ts";
import { pathsOfFiles } from "../browser/paths-of-files.ts";
import { type BridgeSettings, bridgeScript, type PageMessage } from "./bridge-script.ts";
import { DocumentOutlet } from "./document-outlet.ts";
import type { LargeMessages } from "./large-messages.ts";
import type { Requests } from "./requests.ts";

export interface PageBridgeOptions {
  readonly session: CDPSession;
  readonly frameId: string;
  readonly sender: { readonly id: number; readonly page: ShellPage };
  readonly requests: Requests;
  readonly largeMessages: LargeMessages;
  readonly logger: NamedLogger;
  /** Whether the document at this address is one of the application's own pages. */
  readonly isOwnPage: (address: string) => boolean;
  /** Takes the bridge instead of `window.kestrune`, in the one document that the main part has chosen. */
  readonly ownScript: string | undefined;
  readonly onOpenRequest: (request: OpenRequest) => void;
}

interface BridgedDocument {
  readonly contextId: number;
  readonly uniqueContextId: string;
  readonly outlet: DocumentOutlet;
}

const codec = createBridgeCodec();

/** Joins the documents of one page that may have it with the main part. */
export class PageBridge {
  readonly #options: PageBridgeOptions;
  // Other scripts of the page can't guess them.
  readonly #binding = `bridge_${randomBytes(8).toString("hex")}`;
  readonly #receiver = `receive_${randomBytes(8).toString("hex")}`;
  readonly #ticketName = `ticket_${randomBytes(8).toString("hex")}`;
  #scriptId: string | undefined;
  /** The address of the document that may have the bridge. */
  #admitted: string | undefined;
  #shown: string | undefined;
  #document: BridgedDocument | undefined;

  constructor(options: PageBridgeOptions) {
    this.#options = options;
    const { session, frameId } = options;
    session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id === frameId) this.#shown = frame.url;
    });
    session.on("Runtime.executionContextsCleared", () => {
      this.#document = undefined;
    });
    session.on("Runtime.executionContextCreated", ({ context }) => this.#meet(context));
    session.on("Runtime.bindingCalled", (call) => {
      if (call.name === this.#binding) this.#hear(call);
    });
  }

  async install(): Promise<void> {
    const { session, ownScript } = this.#options;
    await session.send("Runtime.addBinding", { name: this.#binding });
    if (ownScript === undefined) await this.#installScript({ timing: this.#ticketName });
  }

  /** To be called before the main part loads a document. */
  async prepare(address: string): Promise<void> {
    if (this.#options.ownScript === undefined) return;
    this.#admitted = address.split("#")[0]!;
    await this.#installScript({ address: this.#admitted });
  }

  /** The header that gives the bridge to the document at this address, if it may have it. */
  admit(address: string): Protocol.Fetch.HeaderEntry | undefined {
    const { isOwnPage, ownScript } = this.#options;
    if (ownScript !== undefined) return undefined;
    this.#admitted = isOwnPage(address) ? address : undefined;
    if (!this.#admitted) return undefined;
    const flags = encodeURIComponent(codec.encode(this.#askForFlags()));
    return { name: "Server-Timing", value: `${this.#ticketName};desc="${flags}"` };
  }

  push(channel: string, payload?: unknown): void {
    this.#document?.outlet.send(payload === undefined ? ["push", channel] : ["push", channel, payload]);
  }

  async #installScript(admission: BridgeSettings["admission"]): Promise<void> {
    const { session, ownScript } = this.#options;
    const settings = { binding: this.#binding, receiver: this.#receiver, admission };
    const earlier = this.#scriptId;
    const [{ identifier }] = await Promise.all([
      session.send("Page.addScriptToEvaluateOnNewDocument", { source: bridgeScript(settings, ownScript) }),
      earlier && session.send("Page.removeScriptToEvaluateOnNewDocument", { identifier: earlier }),
    ]);
    this.#scriptId = identifier;
  }

  #askForFlags(): unknown {
    const event: RequestEvent = { sender: this.#options.sender, reply: () => {}, returnValue: undefined };
    this.#options.requests.deliver(event, BridgeChannel.INITIAL_FLAGS, []);
    return event.returnValue;
  }

  #meet({ id, uniqueId, origin, auxData }: Protocol.Runtime.ExecutionContextDescription): void {
    const { session, frameId, largeMessages } = this.#options;
    if (auxData?.frameId !== frameId || !auxData.isDefault) return;
    this.#document = undefined;
    if (!this.#admitted || this.#shown !== this.#admitted || origin !== originOf(this.#admitted)) return;
    this.#document = {
      contextId: id,
      uniqueContextId: uniqueId,
      outlet: new DocumentOutlet({
        session,
        codec,
        uniqueContextId: uniqueId,
        receiver: this.#receiver,
        largeMessages: origin === PAGE_ORIGIN ? largeMessages : undefined,
      }),
    };
  }

  #hear({ executionContextId, payload }: Protocol.Runtime.BindingCalledEvent): void {
    const { logger, requests, onOpenRequest } = this.#options;
    const document = this.#document;
    if (executionContextId !== document?.contextId) {
      logger.warn("Refused a message from a document that has no bridge");
      return;
    }
    const message = codec.decode(payload) as PageMessage;
    if (message[0] === "open") {
      const [, url, frameName, features] = message;
      onOpenRequest({ url, frameName, features });
    } else if (message[0] === "send") {
      const [, channel, ...args] = message;
      requests.deliver(this.#eventOf(document), channel, args);
    } else if (message[0] === "paths") {
      const [, id] = message;
      void this.#answer(document, id, () => this.#readPaths(document, id));
    } else {
      const [, id, channel, ...args] = message;
      void this.#answer(document, id, () => requests.answer(this.#eventOf(document), channel, args));
    }
  }

  async #answer(document: BridgedDocument, id: number, findAnswer: () => Promise<unknown>): Promise<void> {
    try {
      const value = await findAnswer();
      if (value instanceof EncodedAnswer) document.outlet.sendEncoded(id, value.json);
      else document.outlet.send(value === undefined ? ["answer", id] : ["answer", id, value]);
    } catch (error) {
      document.outlet.send(["failure", id, describeFailure(error)]);
    }
  }

  /** Only the browser tells a file's path: a page can't name one that it was not given. */
  async #readPaths({ uniqueContextId }: BridgedDocument, id: number): Promise<string[]> {
    const { session } = this.#options;
    const expression = `${this.#receiver}.files(${Number(id)})`;
    const { result } = await session.send("Runtime.evaluate", { expression, uniqueContextId });
    try {
      return await pathsOfFiles(session, result.objectId!);
    } finally {
      await session.send("Runtime.releaseObject", { objectId: result.objectId! });
    }
  }

  #eventOf({ outlet }: BridgedDocument): RequestEvent {
    return {
      sender: this.#options.sender,
      reply: (channel, payload) => outlet.send(["push", channel, payload]),
    };
  }
}

// Errors of libraries carry requests, sockets and logins along.
function describeFailure(error: unknown): Error {
  if (!(error instanceof Error)) return new Error(String(error));
  const { name, message, code } = error as Error & { code?: unknown };
  return Object.assign(new Error(message), { name }, typeof code === "string" && { code });
}

// As the browser names the origin of a context; data addresses have none.
function originOf(address: string): string {
  const { protocol, origin } = new URL(address);
  return protocol.startsWith("http") ? origin : "://";
}
