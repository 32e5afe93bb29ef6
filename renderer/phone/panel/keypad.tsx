const KEYS = [
  ["1", ""],
  ["2", "ABC"],
  ["3", "DEF"],
  ["4", "GHI"],
  ["5", "JKL"],
  ["6", "MNO"],
  ["7", "PQRS"],
  ["8", "TUV"],
  ["9", "WXYZ"],
  ["*", ""],
  ["0", "+"],
  ["#", ""],
] as const;

export const Keypad = ({ onKey }: { onKey: (key: string) => void }) => (
  <div className="grid grid-cols-3 gap-1.5">
    {KEYS.map(([key, letters]) => (
      <button
        key={key}
        type="button"
        aria-label={key}
        // Keeps the focus in the field with the number.
        onPointerDown={(event) => event.preventDefault()}
        onClick={() => onKey(key)}
        className="flex h-11 flex-col items-center justify-center rounded-md bg-fill transition-colors hover:bg-pressed"
      >
        <span className="font-semibold text-lead leading-5">{key}</span>
        {letters && <span className="text-[10px] text-muted leading-3">{letters}</span>}
      </button>
    ))}
  </div>
);
