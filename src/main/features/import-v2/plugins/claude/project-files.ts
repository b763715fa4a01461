import { messageOf } from "../../../../libs/message-of.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import { UnusableExportError } from "../../shared/unusable-export-error.ts";
import { ExportList } from "./export-list.ts";
import { type ClaudeProject, readProject } from "./export-records.ts";

/** The projects of an export. All of them together may not fit into memory, so each reading goes through the files. */
export interface ExportedProjects {
  read(): AsyncIterable<ClaudeProject>;
}

const LIST_NAME = "projects.json";
const FOLDER_NAME = "projects";

/**
 * Older exports have a list of all projects, newer ones a file for each, and those of conversations alone none. Each
 * project is read once here: a damaged one must be known before anything is imported.
 */
export async function loadProjects(
  folders: readonly string[],
  context: PluginContext,
): Promise<ExportedProjects | null> {
  const found: ExportedProjects[] = [];
  for (const folder of folders) {
    const projects = await loadProjectsOf(folder, context);
    if (projects) found.push(projects);
  }
  if (found.length === 0) return null;
  return {
    async *read() {
      for (const projects of found) yield* projects.read();
    },
  };
}

async function loadProjectsOf(folder: string, context: PluginContext): Promise<ExportedProjects | null> {
  const { fsApi, cancellationToken } = context;
  const path = fsApi.join(folder, LIST_NAME);
  if (await fsApi.exists(path)) {
    const list = new ExportList(context, { path, itemName: "project", readItem: readProject });
    await test(LIST_NAME, cancellationToken, async () => {
      await list.assertIsList();
      for await (const _ of list.read());
    });
    return list;
  }
  const names = await listProjectFiles(fsApi.join(folder, FOLDER_NAME), context);
  if (names.length === 0) return null;
  const readFile = async (name: string) =>
    readProject(JSON.parse(await fsApi.readFile(fsApi.join(folder, FOLDER_NAME, name))), 1);
  for (const name of names) {
    cancellationToken.throwIfCancelled();
    await test(`${FOLDER_NAME}/${name}`, cancellationToken, () => readFile(name));
  }
  return {
    async *read() {
      for (const name of names) yield await readFile(name);
    },
  };
}

async function listProjectFiles(folder: string, { fsApi }: PluginContext): Promise<string[]> {
  if (!(await fsApi.exists(folder)) || !(await fsApi.stat(folder)).isDirectory()) return [];
  return (await fsApi.readdir(folder)).filter((name) => /^[^.].*\.json$/i.test(name)).sort();
}

async function test(
  name: string,
  cancellationToken: PluginContext["cancellationToken"],
  read: () => Promise<unknown>,
): Promise<void> {
  try {
    await read();
  } catch (error) {
    cancellationToken.throwIfCancelled();
    const message = `Failed to parse structural Claude ${name}: ${messageOf(error)}`;
    throw new UnusableExportError(message, { cause: error });
  }
}
