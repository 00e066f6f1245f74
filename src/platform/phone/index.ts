import { App } from '@capacitor/app'
import { pressBack } from '../back-key'
import { bluetooth } from '../bluetooth'
import { credentials } from '../credentials'
import { pictures } from '../pictures'
import { runtime } from '../runtime'
import { phoneBluetooth } from './bluetooth'
import { phoneCredentials } from './credentials'
import { phonePictures } from './pictures'
import { phoneRuntime } from './runtime'

/**
 * Lays the phone's own services over the browser's. What isn't here works in an installed app as it does in a browser:
 * the camera scanner, which needs no Google services, and dialling.
 */
export function usePhone(): void {
  Object.assign(bluetooth, phoneBluetooth)
  Object.assign(credentials, phoneCredentials)
  Object.assign(pictures, phonePictures)
  Object.assign(runtime, phoneRuntime)
  void App.addListener('backButton', pressBack)
}
