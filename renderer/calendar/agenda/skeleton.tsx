import { Bone } from "../../ui/loading.tsx";

export const AgendaSkeleton = () => (
  <div role="status" aria-label="Loading…" className="animate-breathe">
    {[2, 4, 3].map((rows, group) => (
      <div key={group}>
        <div className="flex h-10 items-center border-line border-b px-4">
          <Bone className="h-2 w-28 rounded-sm" />
        </div>
        {Array.from({ length: rows }, (_, row) => (
          <div key={row} className="flex h-12 items-center gap-3 border-line border-b px-4">
            <Bone className="size-4 rounded-sm" />
            <span className="w-28 shrink-0 @max-[680px]/list:hidden" />
            <Bone className="size-6 rounded-full" />
            <Bone className="h-2 w-40 rounded-sm" />
          </div>
        ))}
      </div>
    ))}
  </div>
);
