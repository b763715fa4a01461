import { createRequire } from "node:module";

// A tracing SDK registers itself here. Without one no span can be active, and the package stays unloaded.
const TRACING_REGISTRY = Symbol.for("opentelemetry.js.api.1");
const load = createRequire(import.meta.url);

/** The ids of the span in which the caller runs, if there is one. */
export function activeTraceContext(): { traceId: string; spanId: string } | undefined {
  if (!(TRACING_REGISTRY in globalThis)) return undefined;
  try {
    const { trace } = load("@opentelemetry/api") as typeof import("@opentelemetry/api");
    const span = trace.getActiveSpan()?.spanContext();
    return span && { traceId: span.traceId, spanId: span.spanId };
  } catch {
    // Tracing is an extra: a record without its ids is better than none.
    return undefined;
  }
}
