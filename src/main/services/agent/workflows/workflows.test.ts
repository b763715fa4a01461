/*
 * Covers three parts on their own: the registry that finds workflows by id, the pipeline that
 * feeds the output of one step to the next, and the resolver that picks a model for a request. The
 * first two use small workflows and steps made in place. The resolver needs providers, so its
 * group starts the model services once, shares them among its cases and closes them at the end.
 */
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { z } from "zod";
import type { ProviderManager } from "../providers/provider-manager.ts";
import { createTestProviders } from "../testing/create-test-providers.ts";
import { ModelServices } from "../testing/model-services.ts";
import { createSequentialPipeline, type PipelineStep } from "./create-sequential-pipeline.ts";
import { LanguageModelResolver, type ModelRequest } from "./language-model-resolver.ts";
import { type Workflow, WorkflowRegistry } from "./workflow-registry.ts";

it("Workflows are found by the ids under which they are registered", () => {
  const workflow = (id: string): Workflow => ({ id, steps: [], async *execute() {} });
  const registry = new WorkflowRegistry();
  const replacement = workflow("a");
  registry.registerAll({ a: workflow("a"), b: workflow("b") });
  // Registering an id again replaces the workflow, but a `Map` keeps the place of the first entry,
  // so "a" still comes before "b".
  registry.register("a", replacement);
  expect(registry.list()).toEqual(["a", "b"]);
  expect(registry.resolve(["b", "missing", "a"])).toEqual({ b: registry.get("b"), a: replacement });
});

it("A pipeline hands on what the schemas name, and ends where a step fails", async () => {
  // The limit of 2 holds for the input and output of both steps, and an object schema drops keys
  // that it doesn't name, such as `extra`.
  const schema = z.object({ count: z.number().max(2) });
  const step = (id: string): PipelineStep => ({
    id,
    description: "",
    inputSchema: schema,
    outputSchema: schema,
    execute: async (input) => ({ count: (input as { count: number }).count + 1, extra: true }),
  });
  const run = async (count: number) => {
    const events: string[] = [];
    const pipeline = createSequentialPipeline("count", [step("one"), step("two")]);
    const collect = async () => {
      for await (const { type, ...event } of pipeline.execute({ count }, {})) {
        // Only the last event is kept with its content; of the others the type is enough to show
        // the order.
        events.push(type === "pipeline:complete" ? JSON.stringify(event) : type);
      }
    };
    // A failure is thrown on to whoever reads the events, so its name lands after those that came
    // before it.
    await collect().catch((error) => events.push(error.name));
    return events;
  };
  const whole = ["step:start", "step:complete"];
  // From 0 the steps make 1 and 2. From 1 the second step makes 3, which its output schema
  // refuses. 3 is refused as input, before a step starts.
  expect(await run(0)).toEqual([...whole, ...whole, '{"finalOutput":{"count":2}}']);
  expect(await run(1)).toEqual([...whole, "step:start", "step:error", "ZodError"]);
  expect(await run(3)).toEqual(["ZodError"]);
});

describe("The model for a task", () => {
  let services: ModelServices;
  let providers: ProviderManager;
  beforeAll(async () => {
    services = await ModelServices.start();
    // Only one provider has a key, which is why a model of xai is known below but can't be had.
    providers = createTestProviders(services, { keys: { "api-token:openai": "sk-1" } });
    await providers.reinitialize();
  });
  afterAll(() => services.close());

  const resolve = (request: ModelRequest) =>
    new LanguageModelResolver(providers).resolveLanguageModel(request);

  // Spaces around an id don't count, and an id of nothing but spaces is treated as if none were
  // given.
  it.each<[ModelRequest, string]>([
    [{ modelId: " gpt-5.4 " }, "gpt-5.4"],
    [{ modelId: "  " }, "gpt-5.5"],
    [{ sourcePreference: "local" }, "qwen3-8b"],
    [{ providerId: "openai", minContextSize: 1_000_000, capability: "tools" }, "gpt-5.5"],
  ])("is found by %j", (request, id) => {
    expect(resolve(request)).toMatchObject({ model: { modelId: id }, modelInfo: { id } });
  });

  it.each<[ModelRequest, string]>([
    [{ modelId: "gpt-1" }, "MODEL_PROVIDER_UNKNOWN_MODEL: gpt-1"],
    [{ modelId: "gpt-5.5", providerId: "xai" }, "MODEL_PROVIDER_CAPABILITY_MISMATCH"],
    [{ minContextSize: 1e9 }, "MODEL_PROVIDER_NO_MATCH"],
    [{ modelId: "grok-4" }, "MODEL_PROVIDER_UNAVAILABLE: provider xai is not configured for grok-4"],
  ])("can't be had for %j", (request, message) => {
    expect(() => resolve(request)).toThrow(message);
  });
});
