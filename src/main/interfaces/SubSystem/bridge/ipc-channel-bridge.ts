/*
 * Puts handlers on the window's request channels and publishes on the bus what becomes of the
 * requests. Registering hangs a closure on the request hub and keeps an entry under the channel
 * name, which later tells how to take it off again. A request that expects an answer is checked,
 * entered as a task with the completion router if it is asynchronous, announced, handled and
 * reported as completed or failed. A one-way message is checked, announced and handled
 * synchronously, and its outcome can only go back as a reply.
 */
import { randomUUID } from "node:crypto";
import type { RequestEvent, RequestHub } from "../../../../shell/api/request-hub.ts";
import type { AsyncCompletionRouter } from "../../../core/event-bus/async-completion-router.ts";
import { type BusEventMetadata, createBusEvent } from "../../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import type { EventRouter } from "../../../core/event-bus/event-router.ts";
import { SSEventType } from "../../../core/event-bus/ss-event-type.ts";
import { whileAwaited } from "../../../core/events/awaited-work.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { RequestRateLimit, RoutingMode } from "../channel-config/subsystem-channel-config.ts";

/** How the completion event of a request is routed. */
export interface EventChannelRoute {
  routingMode: RoutingMode;
  rendererChannel?: string;
}

export interface IpcHandlerRegistration {
  /** A fresh id when none is given. */
  id?: string;
  channel: string;
  /** "invoke" is answered; "on" is a one-way message. */
  type: "invoke" | "on";
  /** The channel acknowledges and reports its outcome later. */
  async: boolean;
  /** Of the asynchronous task, in milliseconds. */
  timeout?: number;
  validate?: (request: unknown) => boolean;
  rateLimit?: RequestRateLimit;
  /** Synchronous on one-way channels. */
  handle: (request: unknown) => unknown;
  eventChannelConfig?: EventChannelRoute;
  /** One-way channels: send back what the handler returns. */
  reply?: boolean;
}

interface RegisteredHandler extends IpcHandlerRegistration {
  readonly id: string;
  readonly registeredAt: number;
}

export interface BridgeStatistics {
  totalHandlers: number;
  handlersByType: { invoke: number; on: number };
  channels: string[];
}

/**
 * Counts only for asynchronous handlers that name no timeout of their own.
 */
const DEFAULT_TASK_TIMEOUT_MS = 60_000;

const logger = OTelLoggerFactory.getLogger("kestrune.subsystem.ipc-channel-bridge");

/** Stands between the window's request channels and the subsystems, and tells the bus about every request. */
export class IpcChannelBridge {
  readonly #requests: RequestHub;
  readonly #eventBus: CentralEventBus;
  /**
   * Keyed by channel and not by id, so a channel has at most one handler.
   */
  readonly #handlers = new Map<string, RegisteredHandler>();
  /**
   * Stays undefined until a lookup succeeds; until then each asynchronous request looks again, so
   * a router attached later is still found.
   */
  #asyncRouter: AsyncCompletionRouter | undefined;

  constructor(requests: RequestHub, eventBus: CentralEventBus) {
    this.#requests = requests;
    this.#eventBus = eventBus;
  }

  /** Finds the router that reports time-outs; the first asynchronous request does so at the latest. */
  initializeAsyncRouter(): void {
    this.#asyncRouter = this.#eventBus.routers.find(isAsyncCompletionRouter);
    if (!this.#asyncRouter) logger.warn("IpcChannelBridge: AsyncCompletionRouter not found in EventBus");
  }

  registerHandler(registration: IpcHandlerRegistration): void {
    const { channel } = registration;
    // Has to happen before the new entry is stored, because the old entry knows its own type.
    // After a change from "on" to "invoke", the old listener would otherwise remain on the hub.
    this.unregisterHandler(channel);
    const handler = { ...registration, id: registration.id ?? randomUUID(), registeredAt: Date.now() };
    this.#handlers.set(channel, handler);
    if (handler.type === "invoke") {
      // A subsystem that was shut down may have left its own bridge's handler here.
      this.#requests.removeHandler(channel);
      this.#requests.handle(channel, (event, ...args) => this.#answer(handler, event, args));
    } else {
      this.#requests.on(channel, (event, ...args) => this.#receive(handler, event, args));
    }
  }

  unregisterHandler(channel: string): void {
    const handler = this.#handlers.get(channel);
    if (!handler) return;
    // The hub keeps answering handlers and one-way listeners apart, so the stored type decides
    // which of them to remove.
    if (handler.type === "invoke") this.#requests.removeHandler(channel);
    else this.#requests.removeAllListeners(channel);
    this.#handlers.delete(channel);
  }

  getStatistics(): BridgeStatistics {
    const handlers = [...this.#handlers.values()];
    const invoke = handlers.filter(({ type }) => type === "invoke").length;
    return {
      totalHandlers: handlers.length,
      handlersByType: { invoke, on: handlers.length - invoke },
      channels: [...this.#handlers.keys()],
    };
  }

  destroy(): void {
    // Goes through a copy of the keys, since each round deletes from the map.
    for (const channel of Array.from(this.#handlers.keys())) this.unregisterHandler(channel);
  }

  async #answer(handler: RegisteredHandler, event: RequestEvent, args: unknown[]): Promise<unknown> {
    const { channel } = handler;
    const windowId = event.sender.id;
    const correlationId = randomUUID();
    // Names this one request: the router's task, the events and a computed completion channel all
    // use it.
    const taskId = randomUUID();
    try {
      // Validation and handler see the first argument only; the others appear just in the
      // announcement and the task.
      const refusal = findRefusal(handler, args[0]);
      // Thrown inside the try, so a refusal is published as a failed task and rejects the window's
      // call like any other failure.
      if (refusal) throw new Error(refusal);
      // Comes before the handler runs, so that the timeout covers its work and the router knows
      // the task when the completion is published.
      if (handler.async) this.#registerTask(handler, { taskId, correlationId, windowId, args });
      this.#announceRequest(correlationId, { channel, taskId, args, windowId });
      // Awaited here rather than returned, so that a rejected promise reaches the catch below.
      const result = await whileAwaited(() => handler.handle(args[0]));
      this.#eventBus.publish(
        createBusEvent({
          type: SSEventType.IPC_ASYNC_TASK_COMPLETED,
          category: "EXECUTION",
          severity: "info",
          correlationId,
          data: { taskId, result, operation: channel },
          metadata: routeCompletion(handler.eventChannelConfig, taskId, String(windowId)),
        }),
      );
      return result;
    } catch (error) {
      this.#eventBus.publish(
        createBusEvent({
          type: SSEventType.IPC_ASYNC_TASK_FAILED,
          category: "ERROR",
          severity: "error",
          correlationId,
          data: { taskId, error: toError(error), operation: channel },
        }),
      );
      // The bus has been told, but the caller still needs its rejection.
      throw error;
    } finally {
      // The window has its answer now: a task left behind would be reported to it as timed out.
      this.#asyncRouter?.unregisterTask(taskId);
    }
  }

  #registerTask(
    { id, channel, timeout = DEFAULT_TASK_TIMEOUT_MS }: RegisteredHandler,
    request: { taskId: string; correlationId: string; windowId: number; args: unknown[] },
  ): void {
    if (!this.#asyncRouter) this.initializeAsyncRouter();
    // Without a router the request goes on all the same, only with nobody to report a time-out.
    this.#asyncRouter?.registerTask({
      id: request.taskId,
      correlationId: request.correlationId,
      windowId: String(request.windowId),
      channel: `${channel}:completion`,
      operation: channel,
      timeout,
      registeredAt: Date.now(),
      metadata: { args: request.args, handler: id },
    });
  }

  #receive(handler: RegisteredHandler, event: RequestEvent, args: unknown[]): void {
    const { channel } = handler;
    const correlationId = randomUUID();
    const refusal = findRefusal(handler, args[0]);
    // A refusal is sent back whether or not the handler was registered with `reply`, and nothing
    // is published.
    if (refusal) {
      event.reply(`${channel}:error`, { error: refusal });
      return;
    }
    this.#announceRequest(correlationId, { channel, args, windowId: event.sender.id });
    try {
      const result = handler.handle(args[0]);
      // Without `reply` the result is dropped.
      if (handler.reply) event.reply(`${channel}:response`, result);
    } catch (error) {
      // Published for each failure, while the window hears of it only if `reply` is set. The event
      // carries the thrown value as it is; the reply carries just its message.
      this.#eventBus.publish(
        createBusEvent({
          type: SSEventType.IPC_OPERATION_ERROR,
          category: "error",
          severity: "error",
          correlationId,
          data: { channel, error },
        }),
      );
      if (handler.reply) event.reply(`${channel}:error`, { error: toError(error).message });
    }
  }

  #announceRequest(correlationId: string, data: Record<string, unknown>): void {
    this.#eventBus.publish(
      createBusEvent({
        type: SSEventType.IPC_REQUEST_RECEIVED,
        category: "IPC",
        severity: "info",
        correlationId,
        data,
      }),
    );
  }
}

function findRefusal(handler: RegisteredHandler, request: unknown): string | undefined {
  // Checked before the rate limit, so an invalid request does not use up any of the allowance.
  if (handler.validate && !handler.validate(request)) return "Validation failed";
  if (handler.rateLimit && !handler.rateLimit.tryAcquire()) return "Rate limit exceeded";
  return undefined;
}

/**
 * With a task id of "42", a point-to-point route whose renderer channel is "computed" leads to
 * "task:42:complete"; any other name is taken as it stands. The window id is that of the asking
 * window.
 */
function routeCompletion(
  route: EventChannelRoute | undefined,
  taskId: string,
  windowId: string,
): BusEventMetadata | undefined {
  // Without a route the completion event carries no routing metadata.
  if (!route) return undefined;
  const { routingMode, rendererChannel } = route;
  if (routingMode !== "point-to-point") return { requiresRouting: false, channel: rendererChannel };
  return {
    routingMode,
    requiresRouting: true,
    executionId: taskId,
    windowId,
    channel: rendererChannel === "computed" ? `task:${taskId}:complete` : rendererChannel,
  };
}

function isAsyncCompletionRouter(router: EventRouter): router is AsyncCompletionRouter {
  // Recognised by its name, so a router that changes its `routerName` is no longer found.
  return router.routerName === "AsyncCompletionRouter";
}

function toError(failure: unknown): Error {
  // A handler may throw anything: a thrown "no" becomes an Error with the message "no".
  return failure instanceof Error ? failure : new Error(String(failure));
}
