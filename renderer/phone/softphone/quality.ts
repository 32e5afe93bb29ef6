import type { CallQuality } from "../../stores/phone.ts";

interface Sample {
  /** The round-trip time in milliseconds. */
  rtt?: number | null;
  /** In percent. */
  packetsLostFraction?: number | null;
}

export function qualityOf({ rtt, packetsLostFraction: lost }: Sample): CallQuality {
  const rttMs = Number.isFinite(rtt) ? Math.round(rtt as number) : null;
  const packetLoss = Number.isFinite(lost) ? (lost as number) / 100 : null;
  return { rttMs, packetLoss, level: levelOf(rttMs, packetLoss) };
}

function levelOf(rtt: number | null, loss: number | null): CallQuality["level"] {
  if (rtt === null || loss === null) return "unknown";
  if (rtt < 200 && loss < 0.02) return "good";
  return rtt < 500 && loss < 0.08 ? "fair" : "poor";
}
