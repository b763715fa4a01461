/*
 * Replaces tool results in the messages for the model once a source has been closed during a run.
 * An event only sets a flag. The next beforeModelCall turns it into a set of call ids, and from
 * then on the results of those calls are cut out of each request. The constructor subscribes at
 * once, so its owner has to call stop when the run is over.
 */
import type { ModelMessage, ToolModelMessage } from "ai";
import { DatastoreEventType } from "../../../../../../shared/channels/datastore.ts";
import { isRecord } from "../../../../../../shared/values.ts";
import type { BusEvent } from "../../../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../../../core/event-bus/central-event-bus.ts";
import type { ToolCatalogIndex } from "../../tools/catalog/tool-catalog-index.ts";
import type { ModelCallArguments, TurnInterceptor } from "../steps/turn-interceptor.ts";

const CLOSED_SINCE =
  "The user has closed a source to you since. Call the tool again for what you may still read.";

/**
 * Each step of a run sends anew what its tools have read. Once the user closes a source to the assistant, or deletes one,
 * that ends: the model has to read again what is still open.
 */
export class ClosedSourceGuard implements TurnInterceptor {
  readonly #catalog: Pick<ToolCatalogIndex, "getByProviderName">;
  /**
   * Only grows: a result once withheld stays so for the rest of the run, even if the source is
   * opened again.
   */
  readonly #withheldCallIds = new Set<string>();
  readonly #unsubscribe: readonly (() => void)[];
  #hasClosed = false;

  constructor(
    eventBus: Pick<CentralEventBus, "subscribe">,
    catalog: Pick<ToolCatalogIndex, "getByProviderName">,
  ) {
    this.#catalog = catalog;
    const { AI_ACCESS_UPDATED, DATASOURCE_AI_ACCESS_UPDATED } = DatastoreEventType;
    this.#unsubscribe = [AI_ACCESS_UPDATED, DATASOURCE_AI_ACCESS_UPDATED].map((type) =>
      eventBus.subscribe(type, (event) => this.#note(event)),
    );
  }

  stop(): void {
    for (const unsubscribe of this.#unsubscribe) unsubscribe();
  }

  beforeModelCall(call: ModelCallArguments): ModelCallArguments {
    if (this.#hasClosed) this.#withholdAll(call.messages);
    // Results that arrive after this call may be sent. If a source is closed before the third
    // call, what was read up to then is withheld, while a tool that is called again gets a new id
    // and is shown in the fourth.
    this.#hasClosed = false;
    if (this.#withheldCallIds.size === 0) return call;
    return {
      ...call,
      messages: call.messages.map((said) => (said.role === "tool" ? this.#cut(said) : said)),
    };
  }

  #note({ data }: BusEvent): void {
    // A denial stays noted until the next model call, even if other events follow. Which source it
    // concerns is not looked at, so the results of all reading tools are withheld.
    this.#hasClosed ||= isRecord(data) && data.aiAccess === "denied";
  }

  // What a tool has changed must stay known, or it would be changed once more.
  #withholdAll(messages: readonly ModelMessage[]): void {
    for (const part of messages.flatMap((said) => (said.role === "tool" ? said.content : []))) {
      if (part.type !== "tool-result") continue;
      // A tool that the catalog doesn't know is not taken for a reading one, and its result stays.
      const isReading = this.#catalog.getByProviderName(part.toolName)?.sideEffectClass === "read";
      if (isReading) this.#withheldCallIds.add(part.toolCallId);
    }
  }

  #cut(message: ToolModelMessage): ToolModelMessage {
    // Only the output is exchanged. The part keeps its toolCallId, so the call still has its
    // result.
    const content = message.content.map((part) =>
      part.type === "tool-result" && this.#withheldCallIds.has(part.toolCallId)
        ? { ...part, output: { type: "error-text" as const, value: CLOSED_SINCE } }
        : part,
    );
    return { ...message, content };
  }
}
