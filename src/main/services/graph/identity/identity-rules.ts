import { normalizeEmail } from "./normalize-email.ts";
import { normalizePhone } from "./normalize-phone.ts";
import type { ResolverInput } from "./resolver-records.ts";
import { sourceIdOf } from "./source-id-of.ts";

export interface RuleMatch {
  /** Whoever has the same, within one kind, is the same entity. */
  readonly canonicalKey: string;
  readonly aliasKind: string;
  readonly aliasText: string;
  readonly hashInputs: Readonly<Record<string, string | undefined>>;
  readonly confidence: number;
}

/** Recognises an entity by something that belongs to nobody else. */
export interface IdentityRule {
  readonly id: string;
  match(input: ResolverInput): RuleMatch | undefined;
}

/** A chat or a mail program may write the address between brackets, behind the name. */
const BRACKETED = /<([^<>]+)>\s*$/;

const emailRule: IdentityRule = {
  id: "email",
  match({ email, handle }) {
    // Some messengers know people by their address or number.
    const text = email ?? handle;
    const address = text && normalizeEmail(BRACKETED.exec(text)?.[1] ?? text);
    if (!address) return undefined;
    return {
      canonicalKey: keyOf("email", address),
      aliasKind: "email",
      aliasText: address,
      hashInputs: { email: address },
      confidence: 0.95,
    };
  },
};

const phoneRule: IdentityRule = {
  id: "phone",
  match({ phone, handle }) {
    const text = phone ?? handle;
    const number = text && normalizePhone(text);
    if (!number) return undefined;
    return {
      canonicalKey: keyOf("phone", number),
      aliasKind: "phone",
      aliasText: number,
      hashInputs: { phone: number },
      confidence: 0.9,
    };
  },
};

const handleRule: IdentityRule = {
  id: "handle",
  match({ handle, sourceSystem }) {
    const text = handle?.normalize("NFC").trim();
    if (!text || !sourceSystem) return undefined;
    const system = normalizeName(sourceSystem);
    return {
      canonicalKey: keyOf("handle", system, text),
      aliasKind: "handle",
      aliasText: text,
      confidence: 0.8,
      hashInputs: { sourceSystem: system, handle: text },
    };
  },
};

const sourceIdRule: IdentityRule = {
  id: "source-id",
  match({ sourceId, sourceSystem, datastoreGuid }) {
    const text = sourceIdOf({ sourceId });
    if (!text || !sourceSystem) return undefined;
    const system = normalizeName(sourceSystem);
    const datastore = normalizeName(datastoreGuid);
    return {
      canonicalKey: keyOf("source-id", system, datastore, text),
      aliasKind: "source_id",
      aliasText: text,
      confidence: 0.9,
      hashInputs: { sourceSystem: system, datastoreGuid: datastore, sourceId: text },
    };
  },
};

/** The first that matches decides. What several sources can know comes before what only one knows. */
export const DEFAULT_IDENTITY_RULES: readonly IdentityRule[] = [
  emailRule,
  phoneRule,
  handleRule,
  sourceIdRule,
];

const normalizeName = (name: string): string => name.normalize("NFC").toLowerCase();

/** As JSON, so that no text can pose as two. */
const keyOf = (...parts: readonly string[]): string => JSON.stringify(parts);
