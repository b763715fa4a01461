import { isIPv4, isIPv6 } from "node:net";
import ipaddr from "ipaddr.js";

const OCTET = /^\d{1,3}$/;
const GROUP = /^[\da-f]{1,4}$/;
const LOW_32_BITS = 0xffff_ffffn;

/** The first 96 bits of the addresses that stand for an IPv4 address, which is the rest. */
const IPV4_PREFIXES: ReadonlySet<bigint> = new Set([
  // ::a.b.c.d
  0n,
  // ::ffff:0:a.b.c.d
  0xffff_0000n,
  // 64:ff9b::a.b.c.d, by which networks without IPv4 reach it
  0x0064_ff9b_0000_0000_0000_0000n,
]);
/** Of 2002:a.b.c.d::. */
const TUNNEL_PREFIX = 0x2002n;

export function isLocalhostName(host: string): boolean {
  const name = host.replace(/\.$/, "");
  return /(^|\.)localhost(\.localdomain)?$/.test(name) || /^ip6-(localhost|loopback)$/.test(name);
}

/** Whether a connection to it ends on this computer. */
export function isLoopbackAddress(address: string): boolean {
  const ipv4 = isIPv4(address) ? address : carriedIpv4(address);
  if (ipv4) return ipv4.startsWith("127.") || ipv4 === "0.0.0.0";
  const value = parseIpv6Address(address);
  return value === 0n || value === 1n;
}

export function isPrivateOrReservedAddress(address: string): boolean {
  const ipv4 = isIPv4(address) ? address : carriedIpv4(address);
  if (ipv4) return isPrivateOrReservedIpv4(ipv4);
  return !isIPv6(address) || ipaddr.IPv6.parse(address).range() !== "unicast";
}

/** What is no address counts as reserved. */
export function isPrivateOrReservedIpv4(address: string): boolean {
  const [first, second] = parseOctets(address) ?? [];
  if (first === undefined || second === undefined) return true;
  if (first === 0 || first === 10 || first === 127 || first >= 224) return true;
  if (first === 100) return second >= 64 && second <= 127;
  if (first === 169) return second === 254;
  if (first === 172) return second >= 16 && second <= 31;
  if (first === 192) return second === 0 || second === 168;
  return first === 198 && (second === 18 || second === 19);
}

export function mappedIpv4FromIpv6(address: string): string | undefined {
  const prefix = "::ffff:";
  if (address.startsWith(prefix) && address.includes(".")) return address.slice(prefix.length);
  const value = parseIpv6Address(address);
  return value !== undefined && value >> 32n === 0xffffn ? toDottedQuad(value) : undefined;
}

export function parseIpv6Address(text: string): bigint | undefined {
  const address = withoutDottedQuad(text.toLowerCase());
  const [head = "", tail, ...more] = address?.split("::") ?? [];
  if (address === undefined || more.length > 0) return undefined;
  const before = listGroups(head);
  const after = listGroups(tail ?? "");
  const missingCount = 8 - before.length - after.length;
  if (missingCount < 0 || (missingCount > 0 && tail === undefined)) return undefined;
  const groups = [...before, ...Array<string>(missingCount).fill("0"), ...after];
  if (!groups.every((group) => GROUP.test(group))) return undefined;
  return groups.reduce((value, group) => (value << 16n) | BigInt(`0x${group}`), 0n);
}

/** The IPv4 address that a translator or a tunnel would connect to in the place of this one. */
function carriedIpv4(address: string): string | undefined {
  const mapped = mappedIpv4FromIpv6(address);
  const value = parseIpv6Address(address);
  if (mapped !== undefined || value === undefined || value <= 1n) return mapped;
  if (value >> 112n === TUNNEL_PREFIX) return toDottedQuad(value >> 80n);
  return IPV4_PREFIXES.has(value >> 32n) ? toDottedQuad(value) : undefined;
}

function withoutDottedQuad(address: string): string | undefined {
  const [, before, quad] = /^(.*:)([^:]*\.[^:]*)$/.exec(address) ?? [];
  if (quad === undefined) return address;
  const octets = parseOctets(quad);
  if (!octets) return undefined;
  const [first, second, third, fourth] = octets as [number, number, number, number];
  return `${before}${(first * 256 + second).toString(16)}:${(third * 256 + fourth).toString(16)}`;
}

const listGroups = (side: string): string[] => (side === "" ? [] : side.split(":"));

function parseOctets(address: string): number[] | undefined {
  const parts = address.split(".");
  const isQuad = parts.length === 4 && parts.every((part) => OCTET.test(part) && Number(part) <= 255);
  return isQuad ? parts.map(Number) : undefined;
}

function toDottedQuad(value: bigint): string {
  const bits = value & LOW_32_BITS;
  return [24n, 16n, 8n, 0n].map((shift) => (bits >> shift) & 0xffn).join(".");
}
