/** Stands for the thread in a project's own workspace, which serves all threads. Stored, so it must never change. */
export const PROJECT_WORKSPACE_THREAD_ID = "project-workspace";
