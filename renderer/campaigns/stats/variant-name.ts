import type { Campaign } from "../../../domain/api/campaigns/campaigns.ts";

export function variantName({ ab_test_config }: Campaign, id: string | null): string | null {
  const variants = ab_test_config?.variants ?? [];
  const position = variants.findIndex((variant) => variant.id === id);
  if (position < 0) return id;
  return variants[position]?.name || `Variant ${"ABCD"[position]}`;
}
