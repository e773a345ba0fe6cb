Pod::Spec.new do |s|
  s.name = 'BackgroundTime'
  s.version = '1.0.0'
  s.summary = 'Time for what is under way when the app is put away'
  s.license = 'UNLICENSED'
  s.author = 'Mivra'
  s.homepage = 'https://mivra.example'
  s.source = { git: '' }
  s.platforms = { ios: '16.4' }
  s.swift_version = '5.9'
  s.static_framework = true
  s.dependency 'ExpoModulesCore'
  s.source_files = '**/*.swift'
end
