import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, it, onTestFinished } from "vitest";
import { createManagedRuntimeSecurityPolicy } from "./create-managed-runtime-security-policy.ts";
import { probeManagedRuntimeReadiness, type ReadinessInput } from "./probe-managed-runtime-readiness.ts";
import { HiddenTextFilter } from "./replace-hidden-texts.ts";
import { reserveLoopbackPort } from "./reserve-loopback-port.ts";

async function serve(listener: RequestListener): Promise<string> {
  const server = createServer(listener);
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;
}

function probe(baseUrl: string, options: Partial<ReadinessInput> = {}) {
  const auth = { mode: "none", residualRisk: "loopback-without-auth" } as const;
  const limits = { timeoutMs: 5_000, pollIntervalMs: 10 };
  return probeManagedRuntimeReadiness({ baseUrl, auth, expectedModelId: "wanted", ...limits, ...options });
}

it("A port is held until it is released, and busy ones are passed over", async () => {
  const first = await reserveLoopbackPort();
  if (!first.ok) throw new Error(first.message);
  const { port, release } = first.reservation;
  const second = await reserveLoopbackPort({ portCandidates: [port, port] });
  expect(second).toMatchObject({ ok: true, reservation: { baseUrl: expect.stringMatching(/:\d+\/v1$/) } });
  expect(second).not.toMatchObject({ reservation: { port } });
  await expect(reserveLoopbackPort({ portCandidates: [port], maxAttempts: 1 })).resolves.toMatchObject({
    reason: "port-unavailable",
    cause: expect.stringContaining("EADDRINUSE"),
  });
  await Promise.all([release(), release()]);
  await expect(reserveLoopbackPort({ portCandidates: [port] })).resolves.toMatchObject({
    reservation: { port },
  });
});

it.each([
  [{ host: "localhost" }, "invalid-loopback-host"],
  [{ portCandidates: [70_000] }, "invalid-port-candidate"],
  [{ portCandidates: [80.5] }, "invalid-port-candidate"],
])("No port is reserved for %o", async (options, reason) => {
  await expect(reserveLoopbackPort(options)).resolves.toMatchObject({ ok: false, reason });
});

it("Only a server on this computer gets a key", () => {
  const policyFor = (baseUrl: string, ...supportedFlags: string[]) =>
    createManagedRuntimeSecurityPolicy({ baseUrl, supportedFlags }, () => "k");
  const baseUrl = "http://127.0.0.1:1/v1";
  expect(policyFor(baseUrl, "--api-key")).toMatchObject({ policy: { auth: { apiKey: "k" } } });
  expect(policyFor(baseUrl)).toMatchObject({ policy: { auth: { mode: "none" } } });
  expect(policyFor("http://example.com/v1", "--api-key")).toMatchObject({ reason: "invalid-base-url" });
});

it.each<[name: string, health: [status: number, body: string], models: string, expected: object]>([
  ["has no health route", [404, ""], '{"data":[{"id":"wanted"}]}', { ok: true, healthStatus: "unavailable" }],
  ["is broken", [500, "out of memory"], "", { reason: "health-error", cause: "out of memory" }],
  ["says so politely", [200, '{"status":"error"}'], "", { reason: "health-error" }],
  ["goes on loading", [500, "Loading model"], "", { reason: "readiness-timeout", cause: "Loading model" }],
  [
    "has another model",
    [200, '{"status":"ok"}'],
    '{"data":[{"id":"other"},{},7]}',
    { reason: "expected-model-not-advertised", advertisedModelIds: ["other"] },
  ],
  [
    "lists nothing",
    [200, ""],
    "{}",
    { cause: "Managed runtime model response did not include a data array." },
  ],
])("A server is judged that %s", async (_name, [status, body], models, expected) => {
  const baseUrl = await serve((request, response) => {
    const isHealth = request.url === "/health";
    response.writeHead(isHealth ? status : 200).end(isHealth ? body : models);
  });
  await expect(probe(baseUrl, { timeoutMs: 1_000 })).resolves.toMatchObject(expected);
});

it("A server that doesn't answer is waited for until the time is over or the caller gives up", async () => {
  const silent = await serve(() => {});
  await expect(probe(silent, { timeoutMs: 50 })).resolves.toMatchObject({ reason: "readiness-timeout" });
  await expect(probe(silent, { signal: AbortSignal.timeout(50) })).resolves.toMatchObject({
    reason: "readiness-aborted",
  });
});

it("A secret is hidden also where output breaks in its middle", () => {
  const shown: string[] = [];
  const filter = new HiddenTextFilter([["secret-key", "***"]], (chunk) => shown.push(chunk));
  for (const chunk of ["key: sec", "ret-", "key; a sec", "ond; s"]) filter.write(chunk);
  filter.flush();
  expect(shown.join("")).toBe("key: ***; a second; s");
});
