import { hash } from "node:crypto";
import { isRecord } from "../../../../../../shared/values.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import type { ResourceReference } from "../../framework/resource-reference.ts";
import { resolveResourceIdentity } from "../../shared/resource-identity.ts";
import { createResourceReference } from "../../shared/vocabulary/create-resource-reference.ts";
import type { CalendarEvent } from "./calendar-records.ts";

export interface AttachedFile {
  readonly sha256: string;
  readonly originalName: string;
  readonly mimeType: string;
  readonly sizeBytes: number;
}

/** A property whose value is a file. */
interface WrittenFile {
  readonly params: Readonly<Record<string, unknown>>;
  /** Base64. */
  val: string | undefined;
}

const BASE64 = /^[A-Za-z0-9+/]+={0,2}$/;
/** Each program has a parameter of its own for it. */
const NAME_PARAMETER = /(?:^|-)(?:FILENAME|LABEL|NAME)$/;

/** Stores the files that stand in the events of a calendar. */
export class AttachedFiles {
  readonly resources: ResourceReference[] = [];

  /** Those of the event and of its single dates, which often have the same ones. */
  async store(event: CalendarEvent, owner: string, context: PluginContext): Promise<AttachedFile[]> {
    const files = new Map<string, AttachedFile>();
    const dates = Object.values(event.recurrences ?? {});
    // The parser names each date twice.
    for (const written of new Set([event, ...dates].flatMap(listFiles))) {
      const bytes = decode(written.val);
      if (!bytes) {
        context.pushWarning({
          code: "ICS_ATTACHMENT_ERROR",
          message: "A file that is attached to an event could not be read",
          details: { eventUid: owner },
          leftOut: { files: 1 },
        });
        continue;
      }
      const file = describe(written, bytes, files.size + 1);
      // The event tells what is attached to it, and its bytes lie in a file of their own.
      written.val = undefined;
      if (files.has(file.sha256)) continue;
      files.set(file.sha256, file);
      await this.#keep(file, bytes, owner, context);
    }
    return [...files.values()];
  }

  async #keep(file: AttachedFile, bytes: Buffer, owner: string, { fsApi }: PluginContext): Promise<void> {
    const path = fsApi.join(fsApi.getTempDir(), `ics-${this.resources.length}-${file.sha256}`);
    await fsApi.writeFile(path, bytes);
    this.resources.push(createResourceReference(path, owner, file));
  }
}

function listFiles(event: CalendarEvent): WrittenFile[] {
  const { attach, image } = event as Readonly<Record<string, unknown>>;
  return [attach, image].flat().filter(isFile);
}

function isFile(value: unknown): value is WrittenFile {
  if (!isRecord(value) || !isRecord(value.params) || typeof value.val !== "string") return false;
  const { ENCODING, VALUE } = value.params;
  return /^(?:BASE64|B)$/i.test(String(ENCODING)) || /^BINARY$/i.test(String(VALUE));
}

function decode(text = ""): Buffer | undefined {
  const payload = text.replace(/\s+/g, "");
  return BASE64.test(payload) ? Buffer.from(payload, "base64") : undefined;
}

function describe({ params }: WrittenFile, bytes: Buffer, position: number): AttachedFile {
  const name = Object.keys(params).find((key) => NAME_PARAMETER.test(key));
  const { canonicalName: originalName, mimeType } = resolveResourceIdentity({
    originalName: name ? String(params[name]) : `attachment-${position}`,
    declaredMimeType: params.FMTTYPE ? String(params.FMTTYPE) : undefined,
    headBuffer: bytes,
  });
  return { originalName, mimeType, sizeBytes: bytes.length, sha256: hash("sha256", bytes) };
}
