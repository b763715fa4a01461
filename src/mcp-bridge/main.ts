import { readBridgeConfig } from "./bridge-program-config.ts";
import { logFailure, logInfo } from "./log.ts";
import { McpBridgeServer } from "./mcp-bridge-server.ts";

async function start(): Promise<void> {
  logInfo("Starting MCP bridge...");
  const config = readBridgeConfig(process.env);
  if (!("socketPath" in config)) {
    for (const line of config) logFailure(line);
    process.exit(1);
  }
  logInfo("Configuration loaded", { socketPath: config.socketPath });
  const server = new McpBridgeServer(config, () => process.exit(0));
  for (const signal of ["SIGINT", "SIGTERM"] as const) {
    process.on(signal, () => {
      logInfo(`Received ${signal}, shutting down`);
      server.stop();
      process.exit(0);
    });
  }
  await server.start().catch(() => process.exit(1));
}

start().catch((error: unknown) => {
  logFailure("Fatal error", error);
  process.exit(1);
});
