import { once } from "node:events";
import { createServer } from "node:net";
import { messageOf } from "../../../libs/message-of.ts";
import { normalizeLocalServerBaseUrl } from "../server/normalize-local-server-base-url.ts";

export interface PortReservation {
  readonly host: string;
  readonly port: number;
  readonly baseUrl: string;
  /** Frees the port for whom it was reserved. */
  release(): Promise<void>;
}

export type PortReservationResult =
  | { readonly ok: true; readonly reservation: PortReservation }
  | {
      readonly ok: false;
      readonly reason: "invalid-loopback-host" | "invalid-port-candidate" | "port-unavailable";
      readonly message: string;
      readonly cause?: string | undefined;
    };

export interface HeldPort {
  readonly port: number;
  release(): Promise<void>;
  /** Lets the application end meanwhile. */
  unref(): void;
}

export interface PortReservationOptions {
  readonly host?: string;
  /** Tried first. 0 leaves the choice to the system. */
  readonly portCandidates?: readonly number[];
  readonly maxAttempts?: number;
  readonly serverAdapter?: { listen(host: string, port: number): Promise<HeldPort> };
}

const LOOPBACK_HOST = "127.0.0.1";
const LEAST_ATTEMPTS = 5;
const HIGHEST_PORT = 65_535;

/** Holds a port of this computer until a server can take it over. */
export async function reserveLoopbackPort({
  host = LOOPBACK_HOST,
  portCandidates = [],
  maxAttempts = Math.max(portCandidates.length, LEAST_ATTEMPTS),
  serverAdapter = { listen: listenOnPort },
}: PortReservationOptions = {}): Promise<PortReservationResult> {
  if (host !== LOOPBACK_HOST) {
    const message = `Managed llama-server runtime may only bind to ${LOOPBACK_HOST} in Phase 1.`;
    return { ok: false, reason: "invalid-loopback-host", message };
  }
  const candidates = [...portCandidates];
  let cause: string | undefined;
  for (let attempt = 0; attempt < maxAttempts; attempt++) {
    const candidate = candidates[attempt] ?? 0;
    if (!Number.isInteger(candidate) || candidate < 0 || candidate > HIGHEST_PORT) {
      const message = `Invalid managed runtime port candidate: ${candidate}`;
      return { ok: false, reason: "invalid-port-candidate", message };
    }
    try {
      return { ok: true, reservation: await reserve(host, candidate, serverAdapter) };
    } catch (error) {
      cause = messageOf(error);
    }
  }
  const message = "Could not reserve a loopback port for managed llama-server runtime.";
  return { ok: false, reason: "port-unavailable", message, cause };
}

async function reserve(
  host: string,
  candidate: number,
  adapter: NonNullable<PortReservationOptions["serverAdapter"]>,
): Promise<PortReservation> {
  const held = await adapter.listen(host, candidate);
  const value = `http://${host}:${held.port}/v1`;
  const baseUrl = normalizeLocalServerBaseUrl({ value, label: "managed runtime base URL" });
  if (!baseUrl) {
    await held.release();
    throw new Error("Managed runtime port reservation produced an empty base URL.");
  }
  held.unref();
  let released: Promise<void> | undefined;
  const release = () => {
    released ??= held.release();
    return released;
  };
  return { host, port: held.port, baseUrl, release };
}

async function listenOnPort(host: string, port: number): Promise<HeldPort> {
  const server = createServer();
  const release = async () => {
    server.close();
    await once(server, "close");
  };
  server.listen(port, host);
  await once(server, "listening");
  const address = server.address();
  if (address === null || typeof address === "string") {
    await release();
    throw new Error("Managed runtime port reservation did not return a TCP address.");
  }
  return { port: address.port, release, unref: () => void server.unref() };
}
