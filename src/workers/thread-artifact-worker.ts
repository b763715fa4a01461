/*
 * Lists the artifacts of threads, with log forwarding set up before the first task.
 */
import { forwardLogs } from "../main/core/workers/forward-logs.ts";
import { listThreadArtifacts } from "../main/services/agent/memory/artifacts/thread-artifact-task.ts";

forwardLogs("kestrune.services.agent.thread-artifacts");

export default listThreadArtifacts;
