import type { ThreadActivityFeed } from "../../../../../shared/observability/thread-activity-feed.ts";
import type { MetricsDatabasePaths } from "../metrics/metrics-databases.ts";
import { ThreadMetricsService } from "../metrics/thread-metrics-service.ts";

export interface ActivityFeedTask extends MetricsDatabasePaths {
  readonly threadId: string;
}

/** Belongs in a thread: it reads all that a conversation's tools have ever answered. */
export function buildFeedInThread({ threadId, ...paths }: ActivityFeedTask): ThreadActivityFeed {
  const metrics = new ThreadMetricsService(paths);
  try {
    return metrics.getActivityFeed(threadId);
  } finally {
    metrics.close();
  }
}
