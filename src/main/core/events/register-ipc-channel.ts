/*
 * Binds a window's request channel to a handler that receives its input and the database services
 * as one object. Each request runs as awaited work, so code it calls can tell that a person is
 * waiting.
 */
import type { RequestEvent } from "../../../shell/api/request-hub.ts";
import type { OlderResult } from "../../window/handlers/older-channels.ts";
import { DIContainer } from "../container/di-container.ts";
import type { ServiceToken } from "../container/service-token.ts";
import { ServiceTokens } from "../container/service-tokens.ts";
import { getPlatformShell } from "../platform/platform-shell.ts";
import { whileAwaited } from "./awaited-work.ts";

export interface IpcChannelRequest {
  event: RequestEvent;
  /** Each is absent until start-up has bound it. */
  db: { api: unknown; dbConnection: unknown };
  /** The window's first argument, or null when it sent none. */
  payloadInput: unknown;
}

export interface IpcChannelRegistration {
  channel: string;
  payloadType: Record<string, never>;
  returnType: Record<string, never>;
}

/**
 * Belongs to the module, so a name stays taken even when another shell is provided later.
 */
const registeredChannels = new Set<string>();

/** Registers one request channel of the window, once per process. */
export function registerIpcChannel<Channel extends string>(
  channel: Channel,
  handler: (request: IpcChannelRequest) => OlderResult<Channel>,
): IpcChannelRegistration {
  if (registeredChannels.has(channel)) {
    const refusal = `Channel "${channel}" has already been registered`;
    console.error(`[IPC] ${refusal}`);
    throw new Error(refusal);
  }
  // The database services are looked up per request, so a channel may be registered before they
  // are bound.
  getPlatformShell().requests.handle(channel, (event, payload) =>
    whileAwaited(() =>
      handler({
        event,
        db: {
          api: ifBound(ServiceTokens.DatabaseInfra),
          dbConnection: ifBound(ServiceTokens.DatabaseConnection),
        },
        payloadInput: payload ?? null,
      }),
    ),
  );
  // Noted only after the hub has accepted the handler; if that throws, the name stays free for
  // another attempt.
  registeredChannels.add(channel);
  return { channel, payloadType: {}, returnType: {} };
}

/**
 * Asks before resolving, so a handler gets undefined for a service that isn't bound yet.
 */
function ifBound(token: ServiceToken): unknown {
  const container = DIContainer.getInstance();
  return container.hasBinding(token) ? container.resolve(token) : undefined;
}
