export function drawPlaceholderImage(fileId: string, size: string): string {
  const upright = fileId === "f2";
  const hue = upright ? 28 : 205;
  const [long, short] = size === "view" ? [1600, 1200] : [360, 270];
  const canvas = document.createElement("canvas");
  canvas.width = upright ? short : long;
  canvas.height = upright ? long : short;
  const pen = canvas.getContext("2d");
  if (!pen) return "";
  const { width, height } = canvas;
  pen.fillStyle = `hsl(${hue} 35% 62%)`;
  pen.fillRect(0, 0, width, height);
  pen.fillStyle = `hsl(${hue} 40% 38%)`;
  pen.fillRect(width * 0.12, height * 0.55, width * 0.76, height * 0.12);
  return canvas.toDataURL("image/jpeg", 0.8);
}
