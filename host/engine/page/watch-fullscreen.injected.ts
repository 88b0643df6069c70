/** Tells whether an element fills the screen. One inside a frame makes the frame's own element do so, too. */
export function watchFullscreen(tell: (text: string) => void) {
  let isOn = false;
  const update = () => {
    if (isOn === (document.fullscreenElement !== null)) return;
    isOn = !isOn;
    tell(isOn ? "on" : "off");
  };
  document.addEventListener("fullscreenchange", update, true);
  // Nobody would see a video that moves to a window beside the page.
  document.addEventListener("enterpictureinpicture", () => void document.exitPictureInPicture().catch(() => {}), true);
  return { exit: () => document.exitFullscreen().catch(() => {}) };
}
