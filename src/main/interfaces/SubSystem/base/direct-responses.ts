import { randomUUID } from "node:crypto";

/** Makes the answers of a subsystem that gives its failures codes of their own. They reach the window as they are. */
export function directResponsesOf(source: string) {
  const envelope = () => {
    const timestamp = Date.now();
    return {
      type: "direct",
      executionId: randomUUID(),
      timestamp,
      metadata: { executionTime: 0, timestamp, source, channelName: "", responseMode: "direct" },
      source,
    };
  };
  return {
    succeed: <Data>(data: Data) => ({ ...envelope(), success: true as const, data }),
    fail: (code: string, message: string) => ({
      ...envelope(),
      success: false as const,
      data: null,
      error: { code, message },
    }),
  };
}
