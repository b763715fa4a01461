/*
 * Drives the step with hooks that fail on demand and counts their calls. The counts tell apart
 * what a new attempt repeats, what it keeps from an earlier one, and what two overlapping calls
 * share.
 */
import { beforeEach, expect, it, vi } from "vitest";
import { InfrastructureInitStep } from "./infrastructure-init-step.ts";

const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };
const hooks = {
  bootstrapInfrastructure: vi.fn(),
  bindInfrastructure: vi.fn(),
  setupDatabases: vi.fn(),
  setupSubsystemEnvironment: vi.fn(),
  registerGlobalShortcuts: vi.fn(),
  setupIpcInvokeChannels: vi.fn(),
};

beforeEach(() => {
  vi.resetAllMocks();
  // The result has to be an object: with undefined the step would take the bootstrap as not yet
  // done and repeat it.
  hooks.bootstrapInfrastructure.mockResolvedValue({});
});

it("bootstraps and binds once, however often what comes after fails", async () => {
  hooks.setupDatabases.mockRejectedValueOnce(new Error("database is locked"));
  const step = new InfrastructureInitStep(hooks, logger);
  await expect(step.run()).rejects.toThrow("database is locked");
  await step.run();
  expect(hooks.bootstrapInfrastructure).toHaveBeenCalledTimes(1);
  expect(hooks.bindInfrastructure).toHaveBeenCalledTimes(1);
  expect(hooks.setupDatabases).toHaveBeenCalledTimes(2);
  expect(hooks.setupIpcInvokeChannels).toHaveBeenCalledTimes(1);
});

it("repeats a bootstrap that has failed, but joins one that is still at work", async () => {
  hooks.bootstrapInfrastructure.mockRejectedValueOnce(new Error("disk is busy"));
  const step = new InfrastructureInitStep(hooks, logger);
  await expect(step.run()).rejects.toThrow("disk is busy");
  // Both calls start before either can finish, so they share one attempt. With the failed one
  // before, that makes two bootstraps but a single environment setup.
  await Promise.all([step.run(), step.run()]);
  expect(hooks.bootstrapInfrastructure).toHaveBeenCalledTimes(2);
  expect(hooks.setupSubsystemEnvironment).toHaveBeenCalledTimes(1);
});
