/*
 * Sets up log forwarding and offers the feed builder as the worker's task.
 */
import { forwardLogs } from "../main/core/workers/forward-logs.ts";
import { buildFeedInThread } from "../main/services/observability/context/activity-feed-task.ts";

forwardLogs("kestrune.services.observability");

export default buildFeedInThread;
