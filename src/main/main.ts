import { enableCompileCache } from "node:module";

process.env.NODE_ENV ||= "production";
enableCompileCache();

const { startApplication } = await import("./startup/start-application.ts");
await startApplication();
