export interface EyeBlinkRequest {
  requestId: string;
  /** The photo as a JPEG, in Base64. */
  jpegBase64: string;
}

export interface EyeBlinkFace {
  eyeOpenness: number;
  smile: number;
  blinkLeft?: number;
  blinkRight?: number;
}

export interface EyeBlinkResult {
  backend: string;
  faceCount: number;
  minEyeOpenness: number;
  smileExempt: boolean;
  faces: EyeBlinkFace[];
  error?: string;
}

export interface EyeBlinkReply {
  requestId: string;
  result: EyeBlinkResult;
}
