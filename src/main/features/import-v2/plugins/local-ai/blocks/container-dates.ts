import type { PluginContext } from "../../../framework/plugin-context.ts";
import type { LocalAiFamily } from "../local-ai-families.ts";

export interface BlockDates {
  readonly ctime: Date;
  readonly mtime: Date;
}

export interface LocalAiContainerDates {
  readonly root: BlockDates;
  readonly byFamily: ReadonlyMap<LocalAiFamily, BlockDates>;
}

export interface DatedFile {
  readonly family: LocalAiFamily | null;
  /** ISO 8601. */
  readonly ctime: string | null;
  readonly mtime: string | null;
}

const EPOCH: BlockDates = { ctime: new Date(0), mtime: new Date(0) };

/**
 * When the folder of an assistant and each part of it came to be, and when something in it changed last. The folder's own
 * change counts only without any files: the assistant writes to it all the time.
 */
export async function resolveLocalAiContainerDates({
  fsApi,
  rootPath,
  files,
  families,
}: {
  readonly fsApi: PluginContext["fsApi"];
  readonly rootPath: string;
  readonly files: readonly DatedFile[];
  readonly families: readonly LocalAiFamily[];
}): Promise<LocalAiContainerDates> {
  const folderDates = await statDirDates(fsApi, rootPath);
  const fileDates = datesOf(files);
  const root: BlockDates = {
    ctime: earliest([folderDates?.ctime, fileDates?.ctime]) ?? EPOCH.ctime,
    mtime: fileDates?.mtime ?? folderDates?.mtime ?? EPOCH.mtime,
  };
  const byFamily = families.map((name) => {
    const dates = datesOf(files.filter(({ family }) => family === name));
    return [name, dates ?? root] as const;
  });
  return { root, byFamily: new Map(byFamily) };
}

export async function statDirDates(fsApi: PluginContext["fsApi"], path: string): Promise<BlockDates | null> {
  try {
    const { birthtime, mtime } = await fsApi.stat(path);
    // Some file systems don't know when a folder was made.
    return { ctime: birthtime.getTime() > 0 ? birthtime : mtime, mtime };
  } catch {
    return null;
  }
}

function datesOf(files: readonly DatedFile[]): BlockDates | undefined {
  const mtimes = files.flatMap(({ mtime }) => (mtime ? [new Date(mtime)] : []));
  const mtime = latest(mtimes);
  const ctime = earliest(files.map(({ ctime, mtime }) => earliest([toDate(ctime), toDate(mtime)])));
  return ctime && { ctime, mtime: mtime ?? ctime };
}

const toDate = (text: string | null): Date | undefined => (text ? new Date(text) : undefined);

function earliest(dates: readonly (Date | undefined)[]): Date | undefined {
  return dates.reduce((first, date) => (date && !(first && first <= date) ? date : first), undefined);
}

function latest(dates: readonly Date[]): Date | undefined {
  return dates.reduce<Date | undefined>((last, date) => (last && last >= date ? last : date), undefined);
}
