import { expect, it, vi } from "vitest";
import { ExternalAgentEventType } from "../../../../shared/agent/external-agent-event-type.ts";
import { ExternalAgentIpcChannel } from "../../../../shared/channels/external-agent.ts";
import { userContext } from "../../database/testing/test-contexts.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { ActionRegistry } from "../action-registry/action-registry.ts";
import { resolveExternalRuntimeSources } from "../model-catalog/sources/resolve-external-runtime-sources.ts";
import { startSubsystem } from "../testing/start-subsystem.ts";
import { ExternalAgentRuntimeSubsystem } from "./external-agent-runtime-subsystem.ts";
import { openScriptedPrograms, ScriptedAdapter } from "./testing/scripted-adapter.ts";

const { LIST_INSTANCES, UPSERT_INSTANCE, PROBE_INSTANCE, GET_STATUS } = ExternalAgentIpcChannel;
const { RECORD_CONSENT, REVOKE_CONSENT, LIST_CONSENTS } = ExternalAgentIpcChannel;

async function start(folder = tempFolder()) {
  const adapter = new ScriptedAdapter();
  const parts = {
    folder,
    actions: new ActionRegistry(),
    getAgent: vi.fn(),
    openPrograms: () => openScriptedPrograms(adapter),
    contextService: { getActiveUserContext: async () => userContext("vault-1"), getAgentContext: vi.fn() },
  };
  const started = await startSubsystem((eventBus) => new ExternalAgentRuntimeSubsystem(eventBus, parts));
  return { ...started, adapter, folder };
}

it("keeps the programs that the user sets up", async () => {
  const { ask, folder } = await start();
  await ask(UPSERT_INSTANCE, { id: "work", providerKind: "claude", displayName: "Work" });
  const again = await start(folder);
  expect(await again.ask(LIST_INSTANCES)).toMatchObject([
    { id: "default-codex" },
    { id: "default-claude" },
    { id: "work", enabled: true },
  ]);
});

it("offers the models of programs that are ready, and asks for them anew when the user wants that", async () => {
  const { adapter, ask, subsystem } = await start();
  const listModels = vi.spyOn(adapter, "listModels").mockResolvedValue([{ id: "gpt-a" }]);
  const offer = async () => {
    const container = { hasBinding: () => true, resolve: () => subsystem as never };
    const sources = await resolveExternalRuntimeSources(container);
    return (await Promise.all(sources.map((source) => source.enumerate()))).flat();
  };
  expect(await offer()).toEqual([]);
  await ask(GET_STATUS, { instanceId: "default-codex" });
  await offer();
  expect(await offer()).toMatchObject([{ providerModelId: "gpt-a", runtime: "external-codex" }]);
  expect(listModels).toHaveBeenCalledOnce();
  await ask(PROBE_INSTANCE, { instanceId: "default-codex" });
  await offer();
  expect(listModels).toHaveBeenCalledTimes(2);
});

it("notes what the user agrees to, and tells of it", async () => {
  const { ask, events } = await start();
  const asked = {
    externalRuntimeInstanceId: "default-codex",
    vaultId: "vault-1",
    threadId: "thread",
    consentVersion: "1",
  };
  await expect(ask(RECORD_CONSENT, { ...asked, providerKind: "claude" })).rejects.toThrow(
    "Consent provider claude does not match runtime codex",
  );
  await expect(ask(RECORD_CONSENT, { ...asked, userId: "ben" })).rejects.toThrow();
  expect(await ask(RECORD_CONSENT, asked)).toMatchObject({ granted: true });
  expect(await ask(REVOKE_CONSENT, asked)).toMatchObject({ revoked: true });
  expect(await ask(LIST_CONSENTS)).toMatchObject([
    { userId: "user-1", providerKind: "codex", revokedAt: expect.any(Number) },
  ]);
  const consent = { userId: "user-1", externalRuntimeProvider: "codex", consentKind: "data_egress" };
  expect(events).toMatchObject([
    [ExternalAgentEventType.CONSENT_GRANTED, consent],
    [ExternalAgentEventType.CONSENT_REVOKED, consent],
  ]);
});
